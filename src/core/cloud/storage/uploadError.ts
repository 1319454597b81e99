import type { Remedy, Verdict } from "#contract/account/errors.ts";
import { DesktopApiError, toDesktopApiError } from "#core/account/index.ts";

const KINDS = {
  local_io: ["upload_invalid", "trader"],
  /** The clip's drive is away, and may come back. */
  unreachable: ["upload_retryable", "away"],
  /** The disk has none for a copy of the clip, as beside a session. */
  no_room: ["upload_retryable", "away"],
  size_mismatch: ["upload_invalid", "trader"],
  /** Storage no longer knows the session, or keeps nothing of what it is sent; a new one is needed. */
  session_expired: ["upload_retryable", "again"],
  transient: ["upload_retryable", "away"],
  rejected: ["upload_invalid", "trader"],
  aborted: ["aborted", "trader"],
} as const satisfies Record<string, readonly [string, Verdict]>;

/** Why a file did not reach storage. The message never holds a session address. */
export class UploadError extends DesktopApiError {
  override readonly name = "UploadError";
  readonly remedy: Remedy | undefined;

  constructor(
    readonly kind: keyof typeof KINDS,
    message: string,
    { remedy, ...facts }: { status?: number; cause?: unknown; remedy?: Remedy } = {},
  ) {
    const [code, verdict] = KINDS[kind];
    super({ ...facts, code, verdict, message });
    this.remedy = remedy;
  }
}

/** A failure whose sentence the trader reads, and after which the upload is not repeated by itself. */
export const refusal = (sentence: string) => new UploadError("rejected", sentence);

export const uploadPaused = (cause?: unknown) =>
  new UploadError("aborted", "The upload was paused.", { cause });

/** The clip's drive is away, or its disk full. That tells nothing of the service, nor of other clips. */
export const isOfThisComputer = (thrown: unknown): boolean =>
  thrown instanceof UploadError && (thrown.kind === "unreachable" || thrown.kind === "no_room");

/** The work was stopped on purpose; it has not failed. */
export const isStop = (thrown: unknown): boolean => toDesktopApiError(thrown).code === "aborted";

export function throwIfAborted(signal: AbortSignal): void {
  if (signal.aborted) throw uploadPaused();
}
