/*
 * Draws the recipients card: the text field, the entries read from it, and the outcome of looking
 * them up. Typing goes up through `onRawChange` and comes back as `raw`, `entries` and `leftOut`;
 * pressing the button calls `onResolve`, whose answer returns as `lookedUp`. The component keeps
 * no state, so the parent must hold these values in step with one another.
 */
import { memo } from "react";
import type { RecipientResolution } from "#contract/account/staffAnswers.ts";
import { Alert, Button, Card, classes } from "../../ui/index.ts";
import { formatCount, type Maybe } from "../formats.ts";
import { recorded } from "../widgets/facts.tsx";
import { LinesField } from "../widgets/formFields.tsx";
import { ReadFailure } from "../widgets/panelStates.tsx";
import {
  classifyEntry,
  describeSkip,
  RECIPIENT_LIMIT,
  type SortedRecipients,
  skipReasonFor,
} from "./recipients.ts";
import type { useRequest } from "./useRequest.ts";

/**
 * Limits only the list on screen: of 75 entries, 60 are drawn, followed by "and 15 more", and the
 * lookup is not affected.
 */
const SHOWN_ENTRIES = 60;

interface RecipientsProps {
  raw: string;
  /**
   * Must be distinct, as each entry serves as its own React key, and in typed order, since the
   * warning about the limit names the last one as the point after which nobody is written to.
   */
  entries: string[];
  /** How many more were typed than one send can carry. */
  leftOut: number;
  /**
   * Undefined as long as there is no outcome to show. The failure notice then also gets null as
   * its load time, even if the request has an `answeredAt`.
   */
  lookedUp: SortedRecipients | undefined;
  essential: boolean;
  request: ReturnType<typeof useRequest<RecipientResolution>>;
  onRawChange: (raw: string) => void;
  onResolve: () => void;
}

export function Recipients({
  raw,
  entries,
  leftOut,
  lookedUp,
  essential,
  request: { busy, error, answeredAt },
  onRawChange,
  onResolve,
}: RecipientsProps) {
  return (
    <Card title="Recipients" aria-label="Recipients">
      <div className="console-stack">
        <LinesField
          label="Addresses, usernames or account ids"
          rows={4}
          spellCheck={false}
          placeholder="ada@example.com, @grace, acct_01H…"
          value={raw}
          onChange={onRawChange}
        />
        <div className="console-row email-action">
          <Button busy={busy} disabled={entries.length === 0} onClick={onResolve}>
            {busy ? "Looking up" : "Look up recipients"}
          </Button>
          <p className="console-note">
            {entries.length === 0
              ? "Separate entries with commas, spaces or new lines."
              : `${formatCount(entries.length)} ${entries.length === 1 ? "entry" : "entries"}, at most ${formatCount(RECIPIENT_LIMIT)} per send.`}
          </p>
        </div>
        {leftOut > 0 && (
          <Alert tone="warning">
            {formatCount(leftOut)} more beyond the limit will not be written to, all of them after{" "}
            {entries.at(-1)}.
          </Alert>
        )}
        {entries.length > 0 && (
          <ul className="email-entries" aria-label="Entries">
            {entries.slice(0, SHOWN_ENTRIES).map((entry) => (
              <li key={entry}>
                <span className="vl-truncate">{entry}</span> <small>{classifyEntry(entry)}</small>
              </li>
            ))}
            {entries.length > SHOWN_ENTRIES && (
              <li>and {formatCount(entries.length - SHOWN_ENTRIES)} more</li>
            )}
          </ul>
        )}
        <ReadFailure panel={{ error, loadedAt: lookedUp ? answeredAt : null }} />
        {lookedUp && <Outcome {...lookedUp} essential={essential} />}
      </div>
    </Card>
  );
}

/** Up to 2,000 rows, not drawn again for every key that is typed into the message. */
const Outcome = memo(
  ({ deliverable, skipped, unknown, essential }: SortedRecipients & { essential: boolean }) => {
    // `memo` compares the three lists by identity, as they are spread into separate props. The
    // parent therefore has to pass the same arrays again while nothing has changed; sorting anew
    // on each render would draw all the rows again. `essential` must be the value the lists were
    // sorted with: with another, `skipReasonFor` may find no reason for a skipped account, and its
    // row falls back to the general sentence.
    return (
      <>
        <p role="status">
          {formatCount(deliverable.length)} will receive it, {formatCount(skipped.length)} skipped,{" "}
          {formatCount(unknown.length)} not found.
        </p>
        <People
          title="Will receive the message"
          rows={deliverable.map(({ email, username }) => [email, username && `@${username}`])}
        />
        <People
          muted
          title="Skipped"
          rows={skipped.map((recipient) => [
            recipient.email,
            describeSkip(skipReasonFor(recipient, essential)),
          ])}
        />
        <People muted title="Not found" rows={unknown.map((entry) => [entry, describeSkip("unknown")])} />
      </>
    );
  },
);

/**
 * Each row is a pair: who it is, then a remark, which may be missing. The first is also the React
 * key, so it should be distinct within one list.
 */
export function People({ title, rows, muted }: { title: string; rows: Maybe<string>[][]; muted?: boolean }) {
  // An empty group leaves out its heading too, so a lookup that found everybody shows no "Not
  // found" section.
  if (rows.length === 0) return null;
  return (
    <div className={classes("email-people", muted && "vl-muted")}>
      <h3 className="console-note">{title}</h3>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by keyboard */}
      <ul className="vl-selectable" aria-label={title} tabIndex={0}>
        {rows.map(([who, remark]) => (
          <li key={who}>
            <span className="vl-truncate">{recorded(who)}</span> <span className="vl-muted">{remark}</span>
          </li>
        ))}
      </ul>
    </div>
  );
}
