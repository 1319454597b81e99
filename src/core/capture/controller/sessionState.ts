import type { StartCaptureInput } from "#contract/desktopApi.ts";

export interface SessionRequest extends StartCaptureInput {
  /** The source as the helper knows it. */
  sourceId: string;
}

/** Where a capture session stands. Decisions go by this; the status and the pill are derived from it. */
export type SessionState =
  | { type: "idle" }
  /** With `startedAt` it has recorded before, and goes on with another helper. */
  | { type: "arming"; request: SessionRequest; startedAt?: string }
  | { type: "recording"; request: SessionRequest; startedAt: string }
  /** The helper is gone. The next one opens the session again, if it has recorded before. */
  | { type: "lost"; request: SessionRequest; startedAt?: string; reason: string }
  /** Over, and the status still says why. */
  | { type: "failed"; request: SessionRequest; reason: string };

/** The session runs, or is about to go on. Helper, camera and microphone record only while it does. */
export const isUnderWay = ({ type }: SessionState): boolean => type !== "idle" && type !== "failed";
