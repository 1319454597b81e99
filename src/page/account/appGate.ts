/*
 * Decides from the account's state between a loading screen, the workspace and the sign-in screen,
 * and for the last also gives the reason. The checks run in order and the first match wins, so an
 * active account, or going on without one, comes before an expired session or a missing section.
 */
import { type AccountStoreState, isSignedIn } from "../store/index.ts";

export type AppGateResult =
  | { kind: "loading" }
  | { kind: "workspace" }
  | {
      kind: "auth";
      reason: "unavailable" | "invalidated" | "signed_out" | "never_signed_in";
      message: string | null;
      requestId: string | null;
    };

export interface AppGateInput
  extends Pick<AccountStoreState, "hydrated" | "section" | "everSignedIn" | "localOnly" | "lastError"> {
  unavailableReason: string | null;
}

/** Which screen the account's state asks for. */
export function appGate(input: AppGateInput): AppGateResult {
  const { hydrated, section, unavailableReason, everSignedIn, localOnly, lastError } = input;
  if (!hydrated) return { kind: "loading" };
  if (isSignedIn(section) || localOnly) return { kind: "workspace" };

  // The store's own error wins; the section's is used when that one has no request id.
  const requestId = lastError?.request_id ?? section?.last_error?.request_id ?? null;
  if (!section) return { kind: "auth", reason: "unavailable", message: unavailableReason, requestId };
  const { status, reason } = section.account;
  // Any of the three is enough: a reason on the account ends the session here even if neither
  // state says expired.
  if (status === "expired" || section.session.state === "expired" || reason !== null) {
    return { kind: "auth", reason: "invalidated", message: reason, requestId };
  }
  return { kind: "auth", reason: everSignedIn ? "signed_out" : "never_signed_in", message: null, requestId };
}
