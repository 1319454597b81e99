import type { DesktopAccountErrorCode } from "#contract/account/errors.ts";
import type { SignInPollStatus } from "#contract/account/results.ts";
import { type AccountActions, isSignedIn, type SignInFailure, type SignInState } from "./state.ts";

export const IDLE: SignInState = { phase: "idle" };

const failed = (reason: SignInFailure, message: string): SignInState => ({
  phase: "failed",
  reason,
  message,
});
const CANCELLED = failed("cancelled", "Sign-in was cancelled.");

const ENDINGS: Partial<Record<SignInPollStatus, SignInState>> = {
  approved: { phase: "approved" },
  expired: failed("expired", "That code expired before it was approved."),
  denied: failed("denied", "That sign-in was declined in the browser."),
  cancelled: CANCELLED,
};

const FAILURES: Partial<Record<DesktopAccountErrorCode, SignInFailure>> = {
  invalid_credentials: "credentials",
  unauthenticated: "credentials",
  email_unverified: "unverified",
  profile_incomplete: "incomplete",
  network_error: "network",
  timeout: "network",
  internet_unavailable: "network",
  api_unavailable: "network",
  service_unavailable: "network",
};

export const signInActions: AccountActions<
  "signInWithPassword" | "startSignIn" | "pollSignIn" | "cancelSignIn"
> = (set, get) => {
  const become = (signIn: SignInState) => set({ signIn });
  // Whoever went on without an account meanwhile need not read of it.
  const fail = (reason: SignInFailure, message: string) =>
    set({ signIn: failed(reason, message), ...(get().localOnly && { lastError: null }) });

  return {
    async signInWithPassword(email, password) {
      become({ phase: "submitting" });
      const result = await get().send({ type: "account.sign-in.password", email, password });
      if (!result)
        fail("network", "Velmora could not reach the account service. Check your connection and try again.");
      else if (result.type === "error") fail(FAILURES[result.error.code] ?? "error", result.error.message);
      else if (result.type === "state" && isSignedIn(result.account)) become({ phase: "approved" });
      else fail("error", "Velmora signed in but could not load your account. Try again.");
    },

    async startSignIn() {
      become({ phase: "starting" });
      const result = await get().send({ type: "account.sign-in.start" });
      if (!result) fail("error", "Velmora could not start sign-in. Check your connection and try again.");
      else if (result.type === "error") fail("error", result.error.message);
      else if (result.type === "sign-in") {
        const { user_code, verification_uri, interval_seconds } = result.prompt;
        become({
          phase: "waiting",
          userCode: user_code,
          verificationUri: verification_uri,
          intervalSeconds: interval_seconds,
        });
      }
    },

    async pollSignIn() {
      const askedAbout = get().signIn;
      const result = await get().send({ type: "account.sign-in.poll" });
      // The end of a code that the user gave up must not end the attempt they have begun since.
      if (get().signIn !== askedAbout) return;
      if (result?.type === "error") fail("error", result.error.message);
      if (result?.type === "sign-in-poll") become(ENDINGS[result.status] ?? askedAbout);
    },

    async cancelSignIn() {
      await get().send({ type: "account.sign-in.cancel" });
      become(CANCELLED);
    },
  };
};
