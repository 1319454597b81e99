import { isRecord } from "#model/isRecord.ts";
import { ApiError, type Exchange, errorFromExchange, textOrNull } from "./apiError.ts";
import { isSuccess } from "./transport.ts";

export type DevicePoll =
  | { status: "approved"; tokens: unknown }
  | { status: "slow_down"; interval: number }
  | { status: "pending" | "expired" | "denied" };

const SLOW_INTERVAL_SECONDS = 10;

/** Reads an answer of RFC 8628, in which "not yet" comes as an error. */
export function readDevicePoll(exchange: Exchange): DevicePoll {
  const { status, body } = exchange;
  if (isSuccess(status)) return { status: "approved", tokens: body };
  if (status !== 400 || !isRecord(body) || typeof body.error !== "string") throw errorFromExchange(exchange);
  switch (body.error) {
    case "authorization_pending":
      return { status: "pending" };
    case "slow_down":
      return {
        status: "slow_down",
        interval: typeof body.interval === "number" ? body.interval : SLOW_INTERVAL_SECONDS,
      };
    case "expired_token":
    // Unknown, or used up by an approval whose answer was lost: no sign-in was revoked.
    case "invalid_grant":
      return { status: "expired" };
    case "access_denied":
      return { status: "denied" };
    default:
      throw new ApiError({
        status,
        code: "invalid_request",
        message: textOrNull(body.error_description) ?? body.error,
        requestId: textOrNull(body.request_id),
      });
  }
}
