import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

/** Gives back what a great piece of work has left behind. Left alone, Node keeps it until it needs as much again. */
export function freeMemory(): void {
  setFlagsFromString("--expose-gc");
  // What the first collection has emptied is given back by the second.
  runInNewContext("globalThis.gc?.(); globalThis.gc?.()");
}
