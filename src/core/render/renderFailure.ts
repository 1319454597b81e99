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

/** Nothing of a recording can be played. */
export const damagedRecording = (detail: string): RenderFailure =>
  new RenderFailure(
    "verify",
    "This recording is damaged and cannot be played. If you have a copy of its clip's folder, put that back and try again.",
    detail,
  );

/** What a program's failure to read a recording means. Without a word of it, it did not look, or was stopped. */
export const asDamaged = (error: unknown): unknown =>
  error instanceof RenderFailure && error.stderr ? damagedRecording(error.stderr) : error;
