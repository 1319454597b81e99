import { useEffect, useRef, useState } from "react";
import type { BroadcastDocument } from "#contract/account/broadcast.ts";
import type { BroadcastRow, Unchecked } from "#contract/account/staffAnswers.ts";
import { useAccountStore } from "../../store/index.ts";
import { Alert, Button, Dialog } from "../../ui/index.ts";
import { type AuditFields, auditTrail, REASON_LIMITS } from "../auditTrail.ts";
import { formatCount, listOf } from "../formats.ts";
import { LineField, LinesField } from "../widgets/formFields.tsx";
import { bringIntoView, Failure } from "../widgets/panelStates.tsx";
import { describeSkip } from "./recipients.ts";
import { People } from "./recipientsPanel.tsx";
import type { useRequest } from "./useRequest.ts";

const NO_REASON: AuditFields = { reason: "", ticketId: "" };

interface SendingProps {
  request: ReturnType<typeof useRequest<BroadcastRow>>;
  document: BroadcastDocument;
  isValid: boolean;
  entries: string[];
  /** Known after a look-up. */
  deliverable: number | undefined;
}

/** The two send buttons, the question they ask, and what came of the last send. */
export function Sending({ request, document, isValid, entries, deliverable }: SendingProps) {
  const ownEmail = useAccountStore((state) => state.section?.account.safe_profile?.email.trim());
  const [asking, setAsking] = useState<"test" | "live">();
  const [audit, setAudit] = useState(NO_REASON);
  const buttons = useRef<HTMLDivElement>(null);
  const isTest = asking === "test";
  const addressees = isTest && ownEmail ? [ownEmail] : entries;
  const reach =
    deliverable !== undefined &&
    `${formatCount(deliverable)} of ${formatCount(entries.length)} entries will receive it.`;

  // What came of a send stands above the buttons, at the foot of a long page.
  useEffect(() => {
    if (!asking && (request.answer || request.error)) bringIntoView(buttons.current);
  }, [asking, request.answer, request.error]);

  async function send() {
    if (addressees.length === 0) {
      setAsking(undefined);
      return request.refuse("Add at least one recipient.");
    }
    const sent = await request.send({
      type: "developer.email.send",
      document,
      recipients: addressees,
      test_only: isTest,
      ...auditTrail(audit),
    });
    setAsking(undefined);
    if (sent) setAudit(NO_REASON);
  }

  function question() {
    if (isTest) return `Only ${ownEmail || "your own address"} receives it. Nobody else is written to.`;
    if (reach) return `${reach} The rest are skipped and listed on the result.`;
    return `${formatCount(entries.length)} entries have not been looked up. The server will skip anyone it cannot send to and list them on the result.`;
  }

  return (
    <>
      <Failure message={request.error} />
      {request.answer && <SentNotice result={request.answer} />}
      <div ref={buttons} className="console-row">
        <Button disabled={!isValid || request.busy} onClick={() => setAsking("test")}>
          Send a test to me
        </Button>
        <Button
          variant="primary"
          disabled={!isValid || entries.length === 0 || request.busy}
          onClick={() => setAsking("live")}
        >
          Send
        </Button>
        <p className="console-note">
          {entries.length === 0
            ? "Add recipients before sending."
            : reach || `${formatCount(entries.length)} entries, not looked up yet.`}
        </p>
      </div>
      {asking && (
        <Dialog
          title={isTest ? "Send a test to yourself" : "Send this message"}
          description={question()}
          size="small"
          busy={request.busy}
          onClose={() => setAsking(undefined)}
          footer={
            <>
              <Button disabled={request.busy} onClick={() => setAsking(undefined)}>
                Cancel
              </Button>
              <Button
                variant={isTest ? "primary" : "danger"}
                busy={request.busy}
                disabled={audit.reason.trim().length < REASON_LIMITS.min}
                onClick={send}
              >
                {request.busy ? "Sending" : isTest ? "Send the test" : "Send it"}
              </Button>
            </>
          }
        >
          <div className="console-stack console-wrap">
            <p>
              Subject: {document.subject}.{" "}
              {document.essential
                ? "Sent as a service notice, past marketing preferences."
                : "Sent as a broadcast, honouring marketing preferences."}
            </p>
            <AuditInputs audit={audit} onChange={setAudit} />
          </div>
        </Dialog>
      )}
    </>
  );
}

function AuditInputs({ audit, onChange }: { audit: AuditFields; onChange: (audit: AuditFields) => void }) {
  return (
    <>
      <LinesField
        label="Reason"
        placeholder="Why this message is going out"
        data-autofocus
        rows={2}
        maxLength={REASON_LIMITS.max}
        value={audit.reason}
        onChange={(reason) => onChange({ ...audit, reason })}
      />
      <LineField
        label="Ticket id"
        placeholder="Optional"
        maxLength={REASON_LIMITS.ticket}
        value={audit.ticketId}
        onChange={(ticketId) => onChange({ ...audit, ticketId })}
      />
      <p className="console-note">
        The reason is required, {REASON_LIMITS.min} to {REASON_LIMITS.max} characters. It is recorded with
        your account on the audit row and on the broadcast record, and cannot be recalled once this is queued.
      </p>
    </>
  );
}

function SentNotice({
  result: { test_only, recipient_count, skipped, delivery },
}: {
  result: Unchecked<BroadcastRow>;
}) {
  return (
    <section className="console-stack" aria-label="Sent">
      <Alert tone="success" title={test_only ? "Test sent" : "Sent"}>
        {formatCount(recipient_count)} {recipient_count === 1 ? "recipient" : "recipients"},{" "}
        {formatCount(listOf(skipped).length)} skipped. Delivery so far: {formatCount(delivery?.queued ?? 0)}{" "}
        queued, {formatCount(delivery?.sent ?? 0)} sent, {formatCount(delivery?.dead_letter ?? 0)}{" "}
        undeliverable.
      </Alert>
      <People
        muted
        title="Skipped entries"
        rows={listOf(skipped).map(({ entry, reason }) => [entry, describeSkip(reason)])}
      />
    </section>
  );
}
