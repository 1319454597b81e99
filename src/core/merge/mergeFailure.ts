import { describeError } from "#core/common/index.ts";

/** Why a merge failed, as the sentence that the user reads, and at which step. */
export class MergeFailure extends Error {
  override readonly name = "MergeFailure";

  constructor(
    message: string,
    readonly stage: "validate" | "prepare" | "join" | "camera" | "plan" | "save",
    cause?: unknown,
  ) {
    super(message, cause === undefined ? undefined : { cause });
  }
}

/** Waits for the work; a failure that has no sentence of its own gets this one before it. */
export async function attempt<T>(work: Promise<T>, stage: MergeFailure["stage"], failed: string): Promise<T> {
  try {
    return await work;
  } catch (error) {
    throw error instanceof MergeFailure
      ? error
      : new MergeFailure(`${failed}: ${describeError(error)}`, stage, error);
  }
}
