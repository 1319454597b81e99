/*
 * Shows one server failure in full: a header with actions, a list of facts, and the error, panic
 * and stack texts. The small helpers for status, route and duration are exported so that the table
 * of failures words them just as this detail does. The only state held here is the label of the
 * copy button; the failure and the way to close it come from the parent.
 */
import { useState } from "react";
import type { ServerErrorDetail, ServerErrorRow, Unchecked } from "#contract/account/staffAnswers.ts";
import { copyToClipboard } from "../../store/index.ts";
import { Button } from "../../ui/index.ts";
import { showRecord } from "../developerStore.ts";
import { formatCount, formatDateTime, isNumber, joinPresent, NOT_RECORDED } from "../formats.ts";
import { Ago } from "../widgets/ago.tsx";
import { Chip } from "../widgets/chip.tsx";
import { Facts, fixedWidth, recorded } from "../widgets/facts.tsx";

type Failure = Unchecked<ServerErrorRow>;

/**
 * A panic outranks the status: with one, the chip is destructive whatever the number.
 */
export const statusChip = ({ status, panic }: Failure) => (
  <Chip tone={panic ? "destructive" : "warning"}>{status}</Chip>
);

export const routeOf = ({ method, route }: Failure) => joinPresent([method, route], " ");

/**
 * Rounds to whole milliseconds, so 12.6 becomes 13 ms. Without a number it gives null, not a
 * duration of zero.
 */
export const durationOf = ({ duration_ms }: Failure) =>
  isNumber(duration_ms) ? `${formatCount(Math.round(duration_ms))} ms` : null;

export function ErrorDetail({
  failure,
  onClose,
}: {
  failure: Unchecked<ServerErrorDetail>;
  onClose: () => void;
}) {
  // Doubles as the feedback on copying, and keeps the last outcome until this component is mounted
  // anew.
  const [copyLabel, setCopyLabel] = useState("Copy request id");
  // Names both the section, for assistive technology, and the record when it is opened.
  const title = `Error ${failure.id ?? NOT_RECORDED}`;
  const { occurred_at, request_id } = failure;
  // Both outcomes are handled in the one then, so a refused clipboard changes the label instead of
  // leaving a rejection unhandled. The button is disabled without an id, so the empty fallback is
  // not copied by a click.
  const copy = () =>
    copyToClipboard(request_id ?? "").then(
      () => setCopyLabel("Request id copied"),
      () => setCopyLabel("Could not copy"),
    );

  return (
    <section className="console-box console-figure" aria-label={title}>
      <header className="console-row">
        {statusChip(failure)}
        <h2 className="console-grow console-wrap">{routeOf(failure)}</h2>
        <Button size="small" onClick={() => showRecord(title, failure)}>
          Show record
        </Button>
        <Button size="small" disabled={!request_id} onClick={copy}>
          {copyLabel}
        </Button>
        <Button size="small" onClick={onClose}>
          Close
        </Button>
      </header>
      <Facts
        items={{
          Occurred: (
            <>
              {formatDateTime(occurred_at)} (<Ago time={occurred_at} />)
            </>
          ),
          "Request id": fixedWidth(request_id),
          Path: fixedWidth(failure.path),
          Query: fixedWidth(failure.query),
          Code: failure.code,
          Duration: durationOf(failure),
          Account: fixedWidth(failure.account_id),
          Client: failure.session_client,
          Installation: fixedWidth(failure.installation_id),
          IP: failure.ip,
          "User agent": failure.user_agent,
          Service: joinPresent([failure.service, failure.version], " "),
          Environment: failure.environment,
          Trace: fixedWidth(failure.trace),
        }}
      />
      {failure.error && <TextBlock title="Error" text={failure.error} />}
      {failure.panic && <TextBlock title="Panic" text={failure.panic} />}
      <TextBlock title="Stack" text={failure.stack ?? ""} />
    </section>
  );
}

/**
 * Error and panic get a block only when they have text, but the stack has one in each case, so an
 * empty text can reach recorded here.
 */
function TextBlock({ title, text }: { title: string; text: string }) {
  return (
    <>
      <h3 className="console-note">{title}</h3>
      <pre className="console-text vl-selectable">{recorded(text)}</pre>
    </>
  );
}
