import type { DesktopAccountErrorCode } from "#contract/account/errors.ts";
import { type TokenAnswer, tokenAnswerSchema } from "#contract/service/account.ts";
import { DesktopApiError, toDesktopApiError } from "../errors/desktopApiError.ts";

export function desktopTokens(answer: unknown, of: "sign-in" | "refresh"): TokenAnswer {
  const { data } = tokenAnswerSchema.safeParse(answer);
  if (data) return data;
  throw new DesktopApiError({
    code: "invalid_response",
    message: `The ${of} answer was not a desktop token.`,
  });
}

/** A refused password sign-in, in the words of the sign-in form. */
export function passwordSignInFailure(thrown: unknown): DesktopApiError {
  const cause = toDesktopApiError(thrown);
  const { status, requestId, retryAfterSeconds } = cause;
  const reworded = (code: DesktopAccountErrorCode, message?: string) =>
    new DesktopApiError({ code, message, status, requestId, retryAfterSeconds, cause });
  if (status === 401 || cause.code === "unauthenticated") return reworded("invalid_credentials");
  switch (cause.code) {
    case "email_unverified":
      return reworded(cause.code, "Verify your email first.");
    case "profile_incomplete":
      return reworded(cause.code, "Finish setting up your profile in the browser.");
    case "rate_limited": {
      const wait = retryAfterSeconds ? `${Math.ceil(retryAfterSeconds)} seconds` : "a moment";
      return reworded(cause.code, `Too many sign-in attempts. Try again in ${wait}.`);
    }
    default:
      return cause;
  }
}
