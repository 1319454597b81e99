import type { BridgeDefinition } from "../shell.ts";

/** What the preload and the core say to each other. The page's own channel is each message's first argument. */

export const REQUEST = "velmora-shell:request";
export const SEND = "velmora-shell:send";
export const PUSH = "velmora-shell:push";

const BRIDGE_SWITCH = "--velmora-bridge=";

/** A refusal travels as a value: Electron would put words of its own before a thrown one. */
export type Outcome = { value: unknown } | { error: string };

/** Encoded, because Windows takes quotes and colons in a command line for its own. */
export const bridgeArgument = (definition: BridgeDefinition): string =>
  BRIDGE_SWITCH + encodeURIComponent(JSON.stringify(definition));

export function readBridgeArgument(commandLine: string[]): BridgeDefinition {
  const argument = commandLine.find((candidate) => candidate.startsWith(BRIDGE_SWITCH));
  return argument ? JSON.parse(decodeURIComponent(argument.slice(BRIDGE_SWITCH.length))) : {};
}

export async function outcomeOf(work: () => unknown): Promise<Outcome> {
  try {
    return { value: withoutAbsentFields(await work()) };
  } catch (error) {
    return { error: error instanceof Error ? error.message : String(error) };
  }
}

/** Electron would deliver a field that is undefined, and spread over a record it would erase what stands there. */
export function withoutAbsentFields(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutAbsentFields);
  if (!value || Object.getPrototypeOf(value) !== Object.prototype) return value;
  const present = Object.entries(value).filter(([, field]) => field !== undefined);
  return Object.fromEntries(present.map(([name, field]) => [name, withoutAbsentFields(field)]));
}
