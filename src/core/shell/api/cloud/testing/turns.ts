import { syncBuiltinESMExports } from "node:module";
import timers, { setImmediate } from "node:timers/promises";
import type { Service } from "#simulators/service/index.ts";

/** Work outside JavaScript, as Node names it. */
const AT_WORK = /Req|(Connect|Write|Shutdown)Wrap/;
const CALM_MS = 1;
/** Some work begins anew for as long as the service is away. */
const MOST_TURNS = 300;
/** Pauses are this much shorter. */
const HASTE = 500;

/**
 * Every request to the service waits until it may go on: before the service works on it, and before its answer leaves. So
 * a test decides what overlaps, and a history always ends alike.
 */
export function takeTurns({ faults }: Service) {
  const waiting: { name: string; go(): void }[] = [];
  const held: typeof waiting = [];
  let sleeping = 0;
  const { setTimeout: sleep } = timers;
  timers.setTimeout = ((milliseconds = 0, ...more: [unknown, object]) => {
    sleeping++;
    return sleep(milliseconds / HASTE, ...more).finally(() => sleeping--);
  }) as typeof sleep;
  syncBuiltinESMExports();
  faults.turn = (when, { route }) =>
    new Promise<void>((go) => waiting.push({ name: `${when} ${route}`, go }));

  /** All is in this process: once it has nothing to do for a moment, everything waits. */
  const calm = async () => {
    let since = performance.now();
    for (let rounds = 0; rounds < 10 || performance.now() - since < CALM_MS; rounds++) {
      const before = waiting.length;
      await setImmediate();
      const isBusy = sleeping > 0 || process.getActiveResourcesInfo().some((name) => AT_WORK.test(name));
      if (!isBusy && waiting.length === before) continue;
      rounds = 0;
      since = performance.now();
    }
  };
  const free = () => {
    for (const { go } of [...held.splice(0), ...waiting.splice(0)]) go();
  };
  return {
    calm,
    /** Lets one after the other go on, until one of this name waits. That one is held back from then on. */
    async until(name?: string, most = MOST_TURNS) {
      for (let turn = 0; turn < most; turn++) {
        await calm();
        const [wanted] = waiting.splice(waiting.findIndex((each) => each.name === name) >>> 0, 1);
        if (wanted) return void held.push(wanted);
        const next = waiting.shift();
        if (!next) return;
        next.go();
      }
    },
    /** What was held back may go on, too. */
    release: () => void waiting.push(...held.splice(0)),
    end() {
      faults.turn = undefined;
      free();
      timers.setTimeout = sleep;
      syncBuiltinESMExports();
    },
  };
}
