import { type Sleep, systemSleep } from "./clock.ts";

export interface RepeatPolicy {
  /** How many tries a failure of this kind is worth in all; 1 when waiting cannot mend it. */
  tries(error: unknown): number;
  /** After the try of this number, counted from 1. */
  pauseMs(attempt: number): number;
}

/** The one loop that tries a request again at once. What it gives up is for the caller, who may come back much later. */
export async function repeat<T>(
  work: () => Promise<T>,
  { tries, pauseMs }: RepeatPolicy,
  { signal, sleep = systemSleep }: { signal?: AbortSignal; sleep?: Sleep } = {},
): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await work();
    } catch (error) {
      if (signal?.aborted || attempt >= tries(error)) throw error;
    }
    await sleep(pauseMs(attempt), signal);
  }
}

export const exponentialBackoff =
  (firstMs: number, longestMs: number) =>
  (attempt: number): number =>
    Math.min(longestMs, firstMs * 2 ** Math.max(0, attempt - 1));
