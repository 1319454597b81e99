import type { RoomForWork } from "../roomForWork.ts";

const runAtOnce = (
  _clip: unknown,
  _place: unknown,
  signal: AbortSignal,
  work: (signal: AbortSignal, hasWritten: () => void) => unknown,
) => work(signal, () => {});

/** For tests whose disks have room for everything. */
export const ampleRoom = {
  forCopy: runAtOnce,
  forFile: runAtOnce,
  forExport: runAtOnce,
  forMerge: (_, signal, work) => work(signal),
} as Pick<RoomForWork, "forCopy" | "forFile" | "forExport" | "forMerge">;
