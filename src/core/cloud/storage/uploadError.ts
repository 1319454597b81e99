import { toDesktopApiError } from "#core/account/index.ts";

/** Every kind, and whether another attempt may succeed. */
const IS_PASSING = {
  local_io: false,
  size_mismatch: false,
  /** Storage no longer knows the session; a new one is needed. */
  session_expired: true,
  transient: true,
  rejected: false,
  aborted: false,
};

/** Why a file did not reach storage. The message never holds a session address. */
export class UploadError extends Error {
  override readonly name = "UploadError";
  readonly status: number | null;
  /** Storage has said how long it will be away. */
  readonly retryAfterSeconds: number | null;

  constructor(
    readonly kind: keyof typeof IS_PASSING,
    message: string,
    {
      status,
      retryAfterSeconds,
      cause,
    }: { status?: number; retryAfterSeconds?: number | null | undefined; cause?: unknown } = {},
  ) {
    super(message, { cause });
    this.status = status ?? null;
    this.retryAfterSeconds = retryAfterSeconds ?? null;
  }

  get isPassing(): boolean {
    return IS_PASSING[this.kind];
  }
}

/** Its sentence reaches the trader, and the upload is not repeated by itself. */
export const refusal = (sentence: string) => new UploadError("rejected", sentence);

export const uploadPaused = (cause?: unknown) =>
  new UploadError("aborted", "The upload was paused.", { cause });

/** Somebody wanted the work to end; it has not failed. */
export const isStop = (thrown: unknown): boolean =>
  thrown instanceof UploadError ? thrown.kind === "aborted" : toDesktopApiError(thrown).code === "aborted";

export function throwIfAborted(signal: AbortSignal): void {
  if (signal.aborted) throw uploadPaused();
}
