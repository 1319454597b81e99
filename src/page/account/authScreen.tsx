/*
 * Draws the screen for the gate's "auth" result: a heading chosen by the reason, a line of text,
 * and a reference if the gate found a request id. It has no form for signing in; its one button
 * goes on without an account through the store.
 */
import { useAccountStore } from "../store/account/accountStore.ts";
import { Button } from "../ui/index.ts";
import type { AppGateResult } from "./appGate.ts";
import { AuthVisual } from "./authVisual.tsx";
import "./authScreen.css";

/**
 * Derived from the gate's result, so a field added there becomes a prop here.
 */
type AuthScreenProps = Omit<Extract<AppGateResult, { kind: "auth" }>, "kind">;

/**
 * Being a Record over the reasons, this stops compiling when the gate gains a reason without a
 * heading.
 */
const HEADINGS: Record<AuthScreenProps["reason"], string> = {
  never_signed_in: "Sign in to Velmora",
  signed_out: "You are signed out",
  invalidated: "Your session ended",
  unavailable: "Account service unavailable",
};

/**
 * Stands in for a missing message, as with signed_out, where the gate passes null. UNAFFECTED then
 * follows it in the same paragraph.
 */
const NO_SIGN_IN = "Signing in is not available in this build.";
/** The account service says the like itself when it is unavailable. */
const UNAFFECTED = "Recording, the clip library, the editor and exporting to this computer are unaffected.";

/** Stands in place of the workspace until an account is active or the user goes on without one. */
export function AuthScreen({ reason, message, requestId }: AuthScreenProps) {
  const chooseLocalOnly = useAccountStore((state) => state.chooseLocalOnly);
  return (
    <div className="auth-screen">
      <div className="vl-drag-strip" />
      <AuthVisual />
      <main className="auth-panel" aria-label="Your Velmora account">
        <div className="auth-brand">
          <img src="./brand/velmora-mark-64.png" width={28} height={28} alt="" />
          Velmora
        </div>
        <h1>{HEADINGS[reason]}</h1>
        <p>{reason === "unavailable" && message ? message : `${message ?? NO_SIGN_IN} ${UNAFFECTED}`}</p>
        {requestId && (
          <p className="auth-note">
            Reference <code className="vl-selectable">{requestId}</code>
          </p>
        )}
        <Button variant="primary" size="large" onClick={chooseLocalOnly}>
          Continue without an account
        </Button>
        <p className="auth-note">Record, edit and export locally. You can sign in anytime.</p>
      </main>
    </div>
  );
}
