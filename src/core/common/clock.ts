import { setTimeout } from "node:timers/promises";

/** The time, as whole epoch milliseconds; tests pass their own. */
export interface Clock {
  now(): number;
}

export const systemClock: Clock = { now: () => Date.now() };

export type Sleep = (milliseconds: number, signal?: AbortSignal) => Promise<void>;

/** Fails with the message "aborted" when the signal triggers before the time has passed. */
export const systemSleep: Sleep = (milliseconds, signal) =>
  setTimeout(milliseconds, undefined, { signal }).catch((cause) => {
    throw new Error("aborted", { cause });
  });

export const isoNow = (clock: Clock): string => new Date(clock.now()).toISOString();

/** Epoch milliseconds of an ISO-8601 text; null when there is none or it is no date. */
export function parseTime(text: string | null | undefined): number | null {
  const time = text ? Date.parse(text) : Number.NaN;
  return Number.isNaN(time) ? null : time;
}
