import type { BridgeDefinition } from "../shell.ts";

/** The channels between preload script and core. The first argument of each message names the page's own channel. */

export const REQUEST = "velmora-shell:request";
export const SEND = "velmora-shell:send";
export const PUSH = "velmora-shell:push";

const BRIDGE_SWITCH = "--velmora-bridge=";

/** The answer to a request. An error is sent as a value, as Electron would put words of its own before a thrown one. */
export type Outcome = { value: unknown } | { error: string };

/** The bridge, for the preload script's command line. It is encoded, as Windows takes quotes and colons for its own. */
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
