import type { DesktopNotice } from "#contract/desktopApi.ts";
import { isGone, toDesktopApiError } from "#core/account/index.ts";
import { describeError } from "#core/common/index.ts";
import {
  apiFailure,
  CloudRenderFailure,
  CloudRenderFallback,
  type CloudRenderOutcome,
} from "../project/failures.ts";
import { UploadError } from "../storage/uploadError.ts";

interface Verdict {
  /** The saved request is given up, and the clip's export with it. */
  isOver?: true;
  /** The clip's card says that the export reconnects. */
  reconnects?: true;
  /** What is told of a request that nobody waits for any more. */
  notice?: Pick<DesktopNotice, "level" | "title">;
}

/** What each outcome means for a saved request. */
export const VERDICTS: Record<CloudRenderOutcome, Verdict> = {
  here: { isOver: true },
  ended: { isOver: true, notice: { level: "warning", title: "Cloud export needs attention" } },
  cancelled: { isOver: true, notice: { level: "warning", title: "Cloud export stopped" } },
  withdrawn: {},
  pending: { reconnects: true, notice: { level: "info", title: "Reconnecting to cloud" } },
  paused: { reconnects: true, notice: { level: "warning", title: "Cloud render paused" } },
  attention: { notice: { level: "warning", title: "Cloud request needs attention" } },
};

const OVER_LIMITS = "This cloud export exceeded its processing or download limits.";
/** Why the service gives an export up, by the code that it answers. */
const REFUSALS = new Map([
  ["invalid_request", "The cloud service rejected the export request."],
  ["download_limit", "The cloud video's download attempts have been used."],
  ["expired", OVER_LIMITS],
  ["resource_limit", OVER_LIMITS],
]);
/** Codes and statuses by which the service refuses a new job. Its own message is told. */
const CREATION_REFUSALS: readonly unknown[] = [
  ...["conflict", "resource_limit", "render_unavailable"],
  ...[403, 409, 413, 429],
];

/** The outcome of a request that has failed at this step. What stays a plain error is tried again. */
export function judged(error: unknown, step?: "creation"): unknown {
  if (error instanceof CloudRenderFailure) return error;
  if (error instanceof UploadError) return error.kind === "transient" ? interrupted() : locallyInstead(error);
  const { code = "", status } = apiFailure(error);
  if (code === "idempotency_mismatch")
    return new CloudRenderFailure(
      "ended",
      "This cloud request no longer matches its saved reservation. Your original footage is safe. Start a new export from the editor.",
    );
  if (step === "creation" && [code, status].some((fact) => CREATION_REFUSALS.includes(fact)))
    return locallyInstead(error);
  const refusal = REFUSALS.get(code);
  if (refusal) return new CloudRenderFallback(refusal, "Exporting the original footage locally instead.");
  if (isGone(error)) return locallyInstead("The cloud no longer has this export.");
  return toDesktopApiError(error).verdict === "away" ? interrupted() : error;
}

export const cloudOnlyReason = ({ reason }: CloudRenderFallback): string =>
  `${reason} This clip must be exported in the cloud.`;

const locallyInstead = (error: unknown) => new CloudRenderFallback(describeError(error).replace(/\.?$/, "."));

const interrupted = () =>
  new CloudRenderFailure(
    "pending",
    "The cloud connection was interrupted. Your request is saved and Velmora will reconnect automatically while the app is open. Your original footage is safe.",
  );
