import { Button } from "../ui/index.ts";
import { useAccountStore } from "./accountStore.ts";
import type { AppGateResult } from "./appGate.ts";
import "./authScreen.css";

type AuthScreenProps = Omit<Extract<AppGateResult, { kind: "auth" }>, "kind">;

const HEADINGS: Record<AuthScreenProps["reason"], string> = {
  never_signed_in: "Sign in to Velmora",
  signed_out: "You are signed out",
  invalidated: "Your session ended",
  unavailable: "Account service unavailable",
};

/** Stands in place of the workspace until an account is active or the user goes on without one. */
export function AuthScreen({ reason, message, requestId }: AuthScreenProps) {
  const chooseLocalOnly = useAccountStore((state) => state.chooseLocalOnly);
  return (
    <div className="auth-screen">
      <div className="auth-drag" />
      <main className="auth-panel" aria-label="Your Velmora account">
        <img src="./brand/velmora-mark-128.png" width={40} height={40} alt="" />
        <h1>{HEADINGS[reason]}</h1>
        <p>{message ?? "Signing in is not available in this build."}</p>
        {requestId && (
          <p className="auth-reference">
            Reference <code className="vl-selectable">{requestId}</code>
          </p>
        )}
        <Button variant="primary" size="large" autoFocus onClick={chooseLocalOnly}>
          Continue without an account
        </Button>
        <p className="auth-note">Record, edit and export locally. You can sign in anytime.</p>
      </main>
    </div>
  );
}
