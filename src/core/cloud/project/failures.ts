import { isRecord } from "#model/isRecord.ts";

/** What becomes of a cloud export that does not come to its end. */
export type CloudRenderOutcome =
  /** The cloud cannot take the export; it runs on this computer instead. */
  | "here"
  /** The export has failed for good, and is not repeated on this computer. */
  | "ended"
  /** The export was cancelled at the service, perhaps from another computer. */
  | "cancelled"
  /** The trader cancelled it on this computer, and need not be told. */
  | "withdrawn"
  /** The connection was lost; the request is saved and reconnects by itself. */
  | "pending"
  /** Something on this computer is in the way; the saved request is tried again. */
  | "paused"
  /** The saved request cannot go on without the user or support. */
  | "attention";

export class CloudRenderFailure extends Error {
  constructor(
    readonly outcome: CloudRenderOutcome,
    message: string,
  ) {
    super(message);
  }
}

export class CloudRenderFallback extends CloudRenderFailure {
  /** `consequence` is empty where no local export follows. */
  constructor(
    readonly reason: string,
    consequence = "Exporting locally instead.",
    /** Why a later attempt may succeed: what was in the way can be gone by then. */
    readonly passing?: "source changed" | "camera not copied",
  ) {
    super("here", `${reason} ${consequence}`.trimEnd());
  }
}

export const outcomeOf = (error: unknown): CloudRenderOutcome =>
  error instanceof CloudRenderFailure ? error.outcome : "paused";

const MAX_CAUSE_LINKS = 4;

/** The service's own code and the HTTP status, from wherever in the chain of causes they lie. */
export function apiFailure(error: unknown): { code?: string; status?: number } {
  const found: { code?: string; status?: number } = {};
  for (let link = error, depth = 0; isRecord(link) && depth < MAX_CAUSE_LINKS; link = link.cause, depth++) {
    if (typeof link.status === "number" && link.status > 0) found.status = link.status;
    if (typeof link.code === "string") found.code = link.code;
    const envelope = isRecord(link.body) && link.body.error;
    if (isRecord(envelope) && typeof envelope.code === "string") return { ...found, code: envelope.code };
  }
  return found;
}

/** Follows the work, but gives up when the signal aborts. The work itself goes on. */
export function abortable<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const giveUp = () => reject(signal.reason ?? new Error("Cloud preparation paused."));
    if (signal.aborted) giveUp();
    else signal.addEventListener("abort", giveUp, { once: true });
    work.then(resolve, reject).finally(() => signal.removeEventListener("abort", giveUp));
  });
}
