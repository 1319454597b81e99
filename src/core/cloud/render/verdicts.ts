import { isGone, toDesktopApiError } from "#core/account/index.ts";
import { describeError } from "#core/common/index.ts";
import { apiFailure, CloudRenderFailure, CloudRenderFallback, outcomeOf } from "../project/failures.ts";
import { UploadError } from "../storage/uploadError.ts";

/** What a failure means for a saved request. */

export function endsRequest(error: unknown): boolean {
  const outcome = outcomeOf(error);
  return error instanceof CloudRenderFallback || outcome === "ended" || outcome === "cancelled";
}

export const cloudOnlyReason = ({ reason }: CloudRenderFallback): string =>
  `${reason} This clip must be exported in the cloud.`;

const locallyInstead = (error: unknown) => new CloudRenderFallback(describeError(error).replace(/\.?$/, "."));

export function creationFailure(error: unknown): unknown {
  const { code = "", status = 0 } = apiFailure(error);
  const refused =
    ["conflict", "resource_limit", "render_unavailable"].includes(code) ||
    [403, 409, 413, 429].includes(status);
  return refused && code !== "idempotency_mismatch" ? locallyInstead(error) : error;
}

const OVER_LIMITS = "This cloud export exceeded its processing or download limits.";
const REFUSALS = new Map([
  ["invalid_request", "The cloud service rejected the export request."],
  ["download_limit", "The cloud video's download attempts have been used."],
  ["expired", OVER_LIMITS],
  ["resource_limit", OVER_LIMITS],
]);

const interrupted = () =>
  new CloudRenderFailure(
    "pending",
    "The cloud connection was interrupted. Your request is saved and Velmora will reconnect automatically while the app is open. Your original footage is safe.",
  );

/** What no later attempt could mend ends the request; what stays a plain error is tried again. */
export function runFailure(error: unknown): unknown {
  if (error instanceof UploadError) return error.kind === "transient" ? interrupted() : locallyInstead(error);
  const { code = "" } = apiFailure(error);
  if (code === "idempotency_mismatch")
    return new CloudRenderFailure(
      "ended",
      "This cloud request no longer matches its saved reservation. Your original footage is safe. Start a new export from the editor.",
    );
  const refusal = REFUSALS.get(code);
  if (refusal) return new CloudRenderFallback(refusal, "Exporting the original footage locally instead.");
  if (isGone(error)) return locallyInstead("The cloud no longer has this export.");
  return toDesktopApiError(error).verdict === "away" ? interrupted() : error;
}
