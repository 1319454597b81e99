/*
 * Draws the sign-in screen for the gate's "auth" result and follows the store's sign-in through
 * its phases. One main control is shown at a time: trying the service again, the password form,
 * the device code, or starting over. Around it, Lede tells why the user is here, the status line
 * how far things are, and Failure what went wrong. Going on without an account is offered in every
 * state. What is typed is held by AuthScreen itself, because the form comes and goes with the
 * phases.
 */
import { useEffect, useRef, useState } from "react";
import { type SignInState, useAccountStore } from "../../store/index.ts";
import { Alert, Button } from "../../ui/index.ts";
import type { AppGateResult } from "../appGate.ts";
import { useCopied } from "../useCopied.ts";
import { AuthVisual } from "./authVisual.tsx";
import { DeviceCode } from "./deviceCode.tsx";
import { PasswordForm, type SignInForm } from "./passwordForm.tsx";
import { statusLine } from "./statusLine.ts";
import "./authScreen.css";

type AuthScreenProps = Omit<Extract<AppGateResult, { kind: "auth" }>, "kind">;

const HEADINGS: Record<AuthScreenProps["reason"], string> = {
  never_signed_in: "Sign in to Velmora",
  signed_out: "You are signed out",
  invalidated: "Your session ended",
  unavailable: "Account service unavailable",
};

/**
 * Takes the place of the error's own advice when its verdict is "away".
 */
const SIGN_IN_AGAIN = "Try again in a moment. If it goes on, check your internet connection.";

/** Stands in place of the workspace until an account is active or the user goes on without one. */
export function AuthScreen(props: AuthScreenProps) {
  const signIn = useAccountStore((state) => state.signIn);
  const notKept = useAccountStore((state) => state.section?.session.persistence_reason);
  const { chooseLocalOnly, startSignIn } = useAccountStore.getState();
  // What was typed is still there when a sign-in by the browser has been given up.
  const [form, setForm] = useState<SignInForm>({ email: "", password: "", revealed: false, missing: {} });
  // Held up here because both the device code and the status line show that the code was copied.
  const [copiedCode, copy] = useCopied();
  const unavailable = props.reason === "unavailable";
  const copied = copiedCode !== undefined;

  // The order matters: an unavailable service comes before any phase, since no sign-in can go on
  // without it. Exactly one branch is drawn.
  function nextStep() {
    if (unavailable) return <TryAgain />;
    // Nothing is left to press; the screen stays until the gate turns to something else.
    if (signIn.phase === "approved") return null;
    if (signIn.phase === "waiting") return <DeviceCode waiting={signIn} copied={copied} onCopy={copy} />;
    // The form serves as the starting point and comes back after a failure, with its fields as
    // they were. An expired attempt is the exception and falls through to "Start over".
    if (signIn.phase !== "failed" || signIn.reason !== "expired")
      return (
        <PasswordForm signIn={signIn} form={form} onChange={(change) => setForm({ ...form, ...change })} />
      );
    return (
      <Button autoFocus variant="primary" size="large" onClick={startSignIn}>
        Start over
      </Button>
    );
  }

  return (
    <div className="auth-screen">
      <div className="vl-drag-strip" />
      <AuthVisual />
      <main className="auth-panel" aria-label="Your Velmora account">
        <div className="auth-brand">
          <img src="./brand/velmora-mark-64.png" width={28} height={28} alt="" />
          Velmora
        </div>
        <h1>{HEADINGS[props.reason]}</h1>
        <Lede {...props} />
        <div className="auth-main">{nextStep()}</div>
        <p className="auth-note auth-status" role="status">
          {signIn.phase === "waiting" && <span className="vl-dot vl-dot--active vl-dot--pulse" />}
          {statusLine(signIn, copied, unavailable, notKept)}
        </p>
        <Failure signIn={signIn} />
        <div className="auth-local">
          <Button variant="ghost" size="large" onClick={chooseLocalOnly}>
            Continue without an account
          </Button>
          <p className="auth-note">Record, edit and export locally. You can sign in anytime.</p>
        </div>
      </main>
    </div>
  );
}

function Lede({ reason, message, requestId }: AuthScreenProps) {
  // The message is the account's reason, which is null when the status or the session merely
  // expired. The general sentence then serves as the title.
  if (reason === "invalidated") {
    return (
      <Alert tone="warning" title={message ?? "Velmora signed this computer out to protect your account."}>
        <p>
          Every clip, layout and export on this computer is untouched. Signing in again restores your cloud
          library.
        </p>
        <Reference id={requestId} />
      </Alert>
    );
  }
  // The gate gives no message for the two remaining reasons, so none is looked for.
  if (reason !== "unavailable") return <p className="vl-muted">Welcome back. Pick up where you left off.</p>;
  return (
    <p className="vl-muted">
      {message ??
        "Velmora could not start the account service on this computer, so cloud sync is unavailable."}{" "}
      Recording, the clip library, the editor and exporting to this computer are unaffected.
    </p>
  );
}

function TryAgain() {
  // The store's busy flag drives both the button's state and its words.
  const busy = useAccountStore((state) => state.busy);
  const retryAccount = useAccountStore((state) => state.retryAccount);
  return (
    <Button autoFocus variant="primary" size="large" busy={busy} onClick={retryAccount}>
      {busy ? "Trying again…" : "Try again"}
    </Button>
  );
}

function Failure({ signIn }: { signIn: SignInState }) {
  const error = useAccountStore((state) => state.lastError);
  const place = useRef<HTMLDivElement>(null);
  // Cancelling was the user's own doing and needs no alert, and wrong credentials raise none here
  // either. The reason can be read only after the phase is known to be "failed".
  const isTold =
    signIn.phase === "failed" && signIn.reason !== "cancelled" && signIn.reason !== "credentials";
  // In a low window the message may appear below what is in view.
  useEffect(() => {
    // "nearest" scrolls no further than needed and leaves the view alone when the alert is already
    // visible. It runs when the alert appears, not on each render.
    if (isTold) place.current?.scrollIntoView({ block: "nearest" });
  }, [isTold]);
  // Has to stay below the hooks, which React needs to run in the same order on each render.
  if (!isTold) return null;
  // The title comes from the sign-in and the details from the store's last error, so the alert can
  // stand with its title alone.
  return (
    <div ref={place}>
      <Alert tone="error" title={signIn.message}>
        {error && (
          <>
            <p>{error.what_still_works}</p>
            {/* The usual advice says that Velmora will try again by itself, which it does not do for a sign-in. */}
            <p>{error.verdict === "away" ? SIGN_IN_AGAIN : error.next_action}</p>
            <Reference id={error.request_id} />
          </>
        )}
      </Alert>
    </div>
  );
}

/**
 * A missing or empty id draws nothing, so callers need not check.
 */
const Reference = ({ id }: { id: string | null | undefined }) =>
  id && (
    <p>
      Reference <code className="vl-selectable">{id}</code>
    </p>
  );
