export type RenderStage =
  | "validate"
  | "verify"
  | "probe-concat"
  | "materialize"
  | "concat"
  | "render"
  | "chunk"
  | "assemble"
  | "thumbnail";

/** A media step that failed. The message is the sentence that users read; the rest is for the log. */
export class RenderFailure extends Error {
  override readonly name = "RenderFailure";

  constructor(
    readonly stage: RenderStage,
    message: string,
    /** What the failing program wrote, or other diagnostic text. */
    readonly stderr = "",
  ) {
    super(message);
  }
}
