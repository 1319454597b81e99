import { type Sleep, systemSleep } from "./clock.ts";

export interface RepeatPolicy {
  /** How many tries a failure of this kind is worth in all; 1 when waiting cannot mend it. */
  tries(error: unknown): number;
  /** How long to wait after the try of this number, counted from 1. */
  pauseMs(attempt: number): number;
}

/** The one loop that tries a request again within seconds. Whether to come back much later is for the caller to say. */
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
