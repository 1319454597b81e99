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
