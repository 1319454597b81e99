/*
 * Shows the user code of a sign-in that waits for approval and keeps polling for its outcome on a
 * timer. The timer lives as long as the component does, and the sign-in itself is held in the
 * account store. The buttons only pass on requests to copy, to open the browser or to cancel.
 */
import { Check, Copy, ExternalLink } from "lucide-react";
import { useEffect } from "react";
import { type SignInState, useAccountStore } from "../../store/index.ts";
import { Button } from "../../ui/index.ts";
import { hostOf } from "./statusLine.ts";

const SHORTEST_POLL_SECONDS = 2;

interface DeviceCodeProps {
  waiting: Extract<SignInState, { phase: "waiting" }>;
  copied: boolean;
  onCopy: (code: string) => void;
}

/** The code to approve in the browser. As long as it is shown, the core is asked what became of it. */
export function DeviceCode({ waiting, copied, onCopy }: DeviceCodeProps) {
  const { pollSignIn, cancelSignIn, send } = useAccountStore.getState();

  useEffect(() => {
    // The floor keeps a very small interval from flooding the core: 0 seconds becomes 2000 ms,
    // while 5 seconds stays 5000 ms. The first poll comes after one full interval, and a new
    // `waiting` object restarts the count.
    const timer = setInterval(pollSignIn, Math.max(SHORTEST_POLL_SECONDS, waiting.intervalSeconds) * 1000);
    return () => clearInterval(timer);
  }, [waiting, pollSignIn]);

  return (
    <div className="auth-code">
      <p className="vl-muted">Enter this code at {hostOf(waiting.verificationUri)}</p>
      <code className="vl-selectable">{waiting.userCode}</code>
      <div className="vl-actions auth-code-actions">
        <Button
          autoFocus
          variant="primary"
          icon={copied ? <Check /> : <Copy />}
          onClick={() => onCopy(waiting.userCode)}
        >
          {copied ? "Code copied" : "Copy code"}
        </Button>
        <Button icon={<ExternalLink />} onClick={() => send({ type: "account.sign-in.open-browser" })}>
          Open browser
        </Button>
        <Button variant="ghost" onClick={cancelSignIn}>
          Cancel
        </Button>
      </div>
      <p className="auth-note">“Open browser” reopens this same page - the code above still works.</p>
    </div>
  );
}
