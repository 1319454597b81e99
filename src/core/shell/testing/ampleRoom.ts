import type { RoomForWork } from "../roomForWork.ts";

const runAtOnce = <T>(
  _what: unknown,
  _place: unknown,
  signal: AbortSignal,
  work: (signal: AbortSignal) => Promise<T>,
) => work(signal);

/** For tests whose disks have room for everything. */
export const ampleRoom: Pick<RoomForWork, "forCopy" | "forFile" | "forVideo"> = {
  forCopy: runAtOnce,
  forFile: runAtOnce,
  forVideo: runAtOnce,
};
