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
  /** The helper is gone. The next one opens the session again. */
  | { type: "lost"; request: SessionRequest; reason: string }
  /** The session could not be opened, and waits for the user. */
  | { type: "failed"; request: SessionRequest; reason: string };
