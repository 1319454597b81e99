import { describeError } from "#core/common/index.ts";

/** Why a merge ended, as the sentence the user reads, and the step at which it did. */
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
