import type { StartCaptureInput } from "#contract/desktopApi.ts";

export interface SessionRequest extends StartCaptureInput {
  /** The source as the helper knows it. */
  sourceId: string;
}

/** Where a capture session stands. Decisions go by this; the status and the pill are derived from it. */
export type SessionState =
  | { type: "idle" }
  | { type: "arming"; request: SessionRequest }
  | { type: "recording"; request: SessionRequest; startedAt: string }
  /** Its helper is gone; the next one opens it again. */
  | { type: "lost"; request: SessionRequest; reason: string }
  /** It could not be opened, and stays so until the user acts. */
  | { type: "failed"; request: SessionRequest; reason: string };
