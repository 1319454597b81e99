/*
 * Turns the state of a sign-in into the one sentence shown for it, and shortens an address to its
 * host for such sentences. Nothing is stored here: the same arguments give the same text.
 */
import type { SignInFailure, SignInState } from "../../store/index.ts";

/**
 * The `Record` type demands a sentence for each failure reason, so a newly added reason does not
 * compile until it has one.
 */
const FAILURES: Record<SignInFailure, string> = {
  expired: "That code expired. Start over to get a new one.",
  denied: "That sign-in was declined in the browser.",
  cancelled: "Sign-in cancelled. Nothing changed on this computer.",
  credentials: "Sign-in was refused. Nothing on this computer changed.",
  unverified: "That address is not verified yet. Open the verification email, then sign in.",
  incomplete: "Finish setting up your profile in your browser, then sign in.",
  network: "Velmora could not reach the account service. Nothing changed on this computer.",
  error: "Sign-in did not finish.",
};

/** `notKept` says why this computer cannot stay signed in after Velmora has quit; absent when it can. */
export function statusLine(
  signIn: SignInState,
  copied: boolean,
  unavailable: boolean,
  notKept?: string | null,
): string {
  // The order sets the priority. A fresh copy hides everything else, and an unreachable service
  // hides the phase, even a failed one.
  if (copied) return "Code copied to the clipboard.";
  if (unavailable) return "Velmora will keep working on this computer while the service is down.";
  switch (signIn.phase) {
    case "idle":
      return notKept ?? "Velmora keeps this computer signed in until you sign out.";
    case "submitting":
      return "Signing in…";
    case "starting":
      return "Opening your browser…";
    case "waiting":
      return `Waiting for you to approve this computer at ${hostOf(signIn.verificationUri)}.`;
    case "approved":
      return "Signed in. Loading your account…";
    case "failed":
      return FAILURES[signIn.reason];
  }
}

/**
 * `new URL` throws on text it cannot parse, so that is tested first and such text yields "your
 * browser". A port other than the scheme's default stays in the host.
 */
export const hostOf = (address: string): string =>
  URL.canParse(address) ? new URL(address).host : "your browser";
