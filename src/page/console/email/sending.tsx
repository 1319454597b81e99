/*
 * Takes a composed message from the send buttons through a confirming dialog to the server, and
 * shows what came of it. The composer's store holds the draft, the recipients, the audit fields
 * and the last outcome, while `Sending` itself keeps which question is open. A press on a button
 * opens the dialog; its confirm button calls `send`, which passes the command to `sendMessage` and
 * closes the dialog if that reports the matter over. For a live send the history is read first, so
 * that the dialog can show what went out last.
 */
import { useEffect, useRef, useState } from "react";
import type { BroadcastDocument } from "#contract/account/broadcast.ts";
import type { BroadcastRow, RowPage, Unchecked } from "#contract/account/staffAnswers.ts";
import { useAccountStore } from "../../store/index.ts";
import { Alert, Button, Dialog, Spinner, useDeliberatePress } from "../../ui/index.ts";
import { type AuditFields, auditTrail, REASON_LIMITS } from "../auditTrail.ts";
import { type DeveloperPanel, usePanel } from "../developerStore.ts";
import { DoubtNotice, useDoubts } from "../doubts.tsx";
import { formatCount, formatDateTime, joinPresent, listOf } from "../formats.ts";
import { LineField, LinesField } from "../widgets/formFields.tsx";
import { bringIntoView, Failure } from "../widgets/panelStates.tsx";
import { MAILS, sendMessage, useComposerStore } from "./composerStore.ts";
import { EMAIL_HISTORY_PANEL, lastGoneOut, readHistory } from "./history.ts";
import { describeSkip } from "./recipients.ts";
import { People } from "./recipientsPanel.tsx";

interface SendingProps {
  document: BroadcastDocument;
  /**
   * Both buttons need it. A live send also needs at least one entry and no open doubt about an
   * earlier send.
   */
  isValid: boolean;
  entries: string[];
  /** Known after a look-up. */
  deliverable: number | undefined;
}

/** The two send buttons, the question they ask, and what came of the last send. */
export function Sending({ document, isValid, entries, deliverable }: SendingProps) {
  const { draft, recipients, audit, isSending, sent, refusal } = useComposerStore();
  // A doubt is held back while a send is running and shows once that has ended. It blocks the live
  // button but leaves the test button usable.
  const isInDoubt = useDoubts((doubts) => MAILS in doubts) && !isSending;
  const ownEmail = useAccountStore((state) => state.section?.account.safe_profile?.email.trim());
  // Undefined while no dialog is open. The same value decides the addressees, the wording and the
  // checks, so the dialog cannot mix a test with a live send.
  const [asking, setAsking] = useState<"test" | "live">();
  const history = usePanel<RowPage<BroadcastRow>>(EMAIL_HISTORY_PANEL);
  const buttons = useRef<HTMLDivElement>(null);
  const isTest = asking === "test";
  // A test goes to the user's own address when the profile has one, whatever is in the recipients
  // list; a live send takes the entries as they are.
  const addressees = isTest && ownEmail ? [ownEmail] : entries;
  // What came of a send says nothing of a message, or of addressees, that were changed since.
  const answer = sent?.draft === draft && sent.recipients === recipients ? sent.answer : undefined;
  // Compared by identity, so the refusal disappears as soon as the store holds another draft
  // object. Unlike the answer above, it is not tied to the recipients and outlasts a change to
  // them.
  const error = refusal?.draft === draft ? refusal.message : null;
  // Compared with undefined because 0 is a real result: with 12 entries and nobody deliverable it
  // reads "0 of 12 entries will receive it." Without a look-up it is false, and the texts below
  // fall back to the bare number of entries.
  const reach =
    deliverable !== undefined &&
    `${formatCount(deliverable)} of ${formatCount(entries.length)} entries will receive it.`;

  // What came of a send stands above the buttons, at the foot of a long page.
  useEffect(() => {
    // Waits until the dialog is closed, because an open one shows the error itself. `asking` is
    // among the dependencies so that closing the dialog runs this again for an outcome that came
    // in meanwhile.
    if (!asking && (answer || error || isInDoubt)) bringIntoView(buttons.current);
  }, [asking, answer, error, isInDoubt]);

  // Opens the dialog. A live send reads the history anew each time, and the confirm button stays
  // disabled while that loads, so the user sees the latest message before confirming. A test needs
  // neither.
  function ask(which: "test" | "live") {
    setAsking(which);
    if (which === "live") readHistory();
  }

  // Sends what the dialog asked about, with the document and addressees of the current render. If
  // `sendMessage` answers false, the dialog stays open, with the reason still filled in and any
  // refusal for this draft shown below it.
  async function send() {
    const isOver = await sendMessage({
      type: "developer.email.send",
      document,
      recipients: addressees,
      test_only: isTest,
      ...auditTrail(audit),
    });
    if (isOver) setAsking(undefined);
  }

  // Spread over the confirm button in place of a plain `onClick`, so that a double click doesn't
  // confirm what the user has had no time to read.
  const press = useDeliberatePress(send);

  // The test comes first because `reach` counts the entries, which would be misleading for a
  // message to oneself. The last text is for entries that were not looked up, where the number
  // that will be reached is unknown.
  function question() {
    if (isTest) return `Only ${ownEmail || "your own address"} receives it. Nobody else is written to.`;
    if (reach) return `${reach} The rest are skipped and listed on the result.`;
    return `${formatCount(entries.length)} entries have not been looked up. The server will skip anyone it cannot send to and list them on the result.`;
  }

  return (
    <>
      {isInDoubt && <DoubtNotice subject={MAILS} panel={history} />}
      <Failure message={error} />
      {answer && <SentNotice result={answer} />}
      <div ref={buttons} className="console-row">
        <Button disabled={!isValid || isSending} onClick={() => ask("test")}>
          Send a test to me
        </Button>
        <Button
          variant="primary"
          disabled={!isValid || entries.length === 0 || isSending || isInDoubt}
          onClick={() => ask("live")}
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
          busy={isSending}
          onClose={() => setAsking(undefined)}
          footer={
            <>
              <Button disabled={isSending} onClick={() => setAsking(undefined)}>
                Cancel
              </Button>
              <Button
                variant={isTest ? "primary" : "danger"}
                busy={isSending}
                disabled={audit.reason.trim().length < REASON_LIMITS.min || (!isTest && history.loading)}
                {...press}
              >
                {isSending ? "Sending" : isTest ? "Send the test" : "Send it"}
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
            {!isTest && <LastGoneOut panel={history} />}
            <AuditInputs audit={audit} onChange={(audit) => useComposerStore.setState({ audit })} />
            <div key={error} ref={bringIntoView}>
              <Failure message={error} />
            </div>
          </div>
        </Dialog>
      )}
    </>
  );
}

/** What was last sent to others, from whichever console, so that nobody gets a message twice. */
function LastGoneOut({ panel }: { panel: DeveloperPanel<RowPage<BroadcastRow>> }) {
  // An error is shown ahead of any data the panel still holds, since old data could hide a later
  // message. The confirm button waits only while the history loads, so a failed read leaves the
  // decision to the user, with a way to retry.
  const last = lastGoneOut(panel.data);
  if (panel.error)
    return <Failure message={`${panel.error} So what went out last is not known.`} onRetry={readHistory} />;
  // Its place is taken from the start, so that the buttons don't move under a press.
  return (
    <Alert title="Went out last">
      {panel.loading ? (
        <>
          <Spinner /> Reading the history.
        </>
      ) : last ? (
        joinPresent([
          last.subject,
          `${formatCount(last.recipient_count)} ${last.recipient_count === 1 ? "recipient" : "recipients"}`,
          formatDateTime(last.created_at),
        ])
      ) : (
        "None of the latest messages."
      )}
    </Alert>
  );
}

/**
 * Each change hands back the whole audit object with one field replaced. The caller puts it in the
 * composer's store, so a reason survives cancelling and reopening the dialog. `Sending` measures
 * the reason trimmed, so spaces around it don't count towards the minimum.
 */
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

/**
 * The answer comes unchecked, so its parts may be missing. A missing `skipped` counts as an empty
 * list, missing delivery figures count as 0, and a missing `recipient_count` reads "not recorded".
 * The figures are those of the moment of the answer and are not updated here.
 */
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
