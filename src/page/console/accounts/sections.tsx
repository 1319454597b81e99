/*
 * Draws the parts of an account's detail, one function for each, mostly as tables. Each function
 * takes only its own part out of the detail and holds no state. The answers are unchecked, so
 * fields that may be missing are reached with optional chaining or handed to the formatters.
 * Selecting a row passes the record as it was received to the store's drawer, where the fields
 * without a column can be read too.
 */
import type { ReactNode } from "react";
import type {
  ActivityRow,
  AuditRow,
  InvoiceRow,
  LedgerRow,
  OutboxRow,
  SessionRow,
  SubscriptionRow,
  TicketRow,
  Unchecked,
} from "#contract/account/staffAnswers.ts";
import { plainNumber } from "#model/tradeFigures.ts";
import { Button } from "../../ui/index.ts";
import { showRecord } from "../developerStore.ts";
import {
  formatCents,
  formatCount,
  formatDateTime,
  humanLabel,
  isNumber,
  joinPresent,
  type Maybe,
  NOT_RECORDED,
  yesOrNo,
} from "../formats.ts";
import { CREATED, DUE, LEDGER } from "../tabs/billingColumns.tsx";
import { Ago } from "../widgets/ago.tsx";
import { Chip, stateChip } from "../widgets/chip.tsx";
import { DataTable } from "../widgets/dataTable.tsx";
import { Facts } from "../widgets/facts.tsx";
import { type Detail, invoiceName, paidAmount } from "./accountFacts.tsx";

/** The six sections of an account's detail. */

const outboxChip = stateChip({ success: ["sent"], destructive: ["dead_letter"], warning: ["retry"] });

/**
 * The drawer's title must be a string, so a row without its naming field opens under NOT_RECORDED.
 */
const show = (title: Maybe<string>, record: unknown) => showRecord(title ?? NOT_RECORDED, record);

/**
 * The keys serve as the section ids. Using satisfies checks every function against the detail
 * while keeping the exact keys, which a plain Record annotation would widen to string.
 */
export const SECTIONS = {
  // Brings together three readings of the same billing part: the overview's facts, the two tables
  // and the subscription. The due, created and ledger columns are shared with the console's
  // billing columns, so a change to those shows here as well. Without a billing part the tables
  // get undefined rows and the subscription gives way to a sentence.
  billing: ({ billing }) => (
    <>
      <div className="console-box console-figure">{billingFacts(billing)}</div>
      <h3>Invoices</h3>
      <DataTable<InvoiceRow>
        caption="Invoices for this account"
        empty="No invoice has been issued."
        rows={billing?.invoices}
        onSelect={(row) => show(invoiceName(row), row)}
        columns={[
          { header: "Invoice", cell: invoiceName },
          { header: "Status", cell: (row) => humanLabel(row.status) },
          { header: "Paid", cell: paidAmount, numeric: true },
          DUE,
          CREATED,
        ]}
      />
      <h3>Ledger</h3>
      <DataTable<LedgerRow>
        caption="Billing ledger for this account"
        empty="Nothing has been recorded against this account."
        rows={billing?.ledger}
        onSelect={(row) => show(row.kind, row)}
        columns={Object.values(LEDGER)}
      />
      <h3>Subscription</h3>
      {billing?.subscription ? (
        <Subscription subscription={billing.subscription} />
      ) : (
        <p className="console-box console-empty">This account has never had a subscription.</p>
      )}
    </>
  ),

  // Rows open under their own id, because the label and the platform need not tell two sessions
  // apart.
  sessions: ({ sessions }) => (
    <DataTable<SessionRow>
      caption="Sessions for this account"
      empty="This account has never signed in."
      rows={sessions}
      onSelect={(row) => show(row.id, row)}
      columns={[
        { header: "Client", cell: (row) => humanLabel(row.client_type) },
        { header: "Platform", cell: (row) => row.platform },
        { header: "Label", cell: (row) => row.label },
        { header: "Version", cell: (row) => row.app_version },
        { header: "Address", cell: (row) => row.ip_prefix },
        { header: "Last used", cell: (row) => <Ago time={row.last_used_at} /> },
        {
          header: "State",
          // Only revoked_at decides, whatever the time of last use. The same field decides whether
          // signing out everywhere is offered, so an account with no "Live" row here is not
          // offered it. The reason is put behind "Revoked" in the same chip.
          cell: (row) =>
            row.revoked_at ? (
              <Chip>{joinPresent(["Revoked", row.revoke_reason], " ")}</Chip>
            ) : (
              <Chip tone="success">Live</Chip>
            ),
        },
      ]}
    />
  ),

  // The trade is optional on a row, so an event without one still gets its line, with no ticker
  // and "not proved" as its result.
  activity: ({ activity }) => (
    <DataTable<ActivityRow>
      caption="Recent activity for this account"
      empty="Nothing has been recorded from this account's desktop."
      rows={activity}
      onSelect={(row) => show(row.type, row)}
      columns={[
        { header: "Event", cell: (row) => humanLabel(row.type) },
        { header: "Ticker", cell: (row) => row.trade?.ticker },
        { header: "Direction", cell: (row) => humanLabel(row.trade?.direction) },
        {
          header: "P&L",
          // The test is for a number and not for truth, so a trade that came out at 0 shows its
          // figure. "not proved" is left for a missing or non-numeric result.
          cell: ({ trade }) => (isNumber(trade?.pnl) ? plainNumber(trade.pnl) : "not proved"),
          numeric: true,
        },
        { header: "Occurred", cell: (row) => formatDateTime(row.occurred_at) },
        { header: "Version", cell: (row) => row.app_version },
      ]}
    />
  ),

  // Actor and subject each put a type and an id into one cell, and either half may be missing. The
  // action is shown as recorded, without humanLabel, so it reads the same in the table, the
  // drawer's title and the record.
  audit: ({ audit }) => (
    <DataTable<AuditRow>
      caption="Audited actions touching this account"
      empty="Nothing has been audited against this account."
      rows={audit}
      onSelect={(row) => show(row.action, row)}
      columns={[
        { header: "When", cell: (row) => formatDateTime(row.created_at) },
        { header: "Action", cell: (row) => row.action },
        { header: "Actor", cell: ({ actor }) => joinPresent([actor?.type, actor?.id], " ") },
        { header: "Subject", cell: ({ subject }) => joinPresent([subject?.type, subject?.id], " ") },
        { header: "Reason", cell: (row) => row.reason },
        { header: "Request", cell: (row) => row.request_id },
      ]}
    />
  ),

  // The state chip takes its tone from outboxChip: "sent" is a success, "retry" a warning and
  // "dead_letter" destructive. The Sent column goes by sent_at alone, so any email without that
  // time reads "not sent", whatever its state.
  email: ({ email }) => (
    <DataTable<OutboxRow>
      caption="Email sent to this account"
      empty="No email has been queued for this account."
      rows={email}
      onSelect={(row) => show(row.template, row)}
      columns={[
        { header: "Template", cell: (row) => humanLabel(row.template) },
        { header: "State", cell: (row) => outboxChip(row.state) },
        { header: "Attempts", cell: (row) => formatCount(row.attempts), numeric: true },
        { header: "Queued", cell: (row) => formatDateTime(row.created_at) },
        { header: "Sent", cell: (row) => (row.sent_at ? formatDateTime(row.sent_at) : "not sent") },
        { header: "Result", cell: (row) => row.result },
      ]}
    />
  ),

  // The subject doubles as the drawer's title, so a ticket without one opens under the fallback
  // that show supplies.
  support: ({ support }) => (
    <DataTable<TicketRow>
      caption="Support tickets from this account"
      empty="This account has never opened a ticket."
      rows={support}
      onSelect={(row) => show(row.subject, row)}
      columns={[
        { header: "Subject", cell: (row) => row.subject },
        { header: "Type", cell: (row) => humanLabel(row.type) },
        { header: "Status", cell: (row) => humanLabel(row.status) },
        { header: "Priority", cell: (row) => humanLabel(row.priority) },
        { header: "Updated", cell: (row) => <Ago time={row.updated_at} /> },
      ]}
    />
  ),
} satisfies Record<string, (detail: Detail) => ReactNode>;
/**
 * Taken from the object itself, so a section added or removed there changes this type with it.
 */
export type SectionId = keyof typeof SECTIONS;

/**
 * Reads the billing overview and not the subscription row, so these facts can be filled or empty
 * independently of the Subscription block further down.
 */
function billingFacts(billing: Detail["billing"]) {
  const overview = billing?.overview;
  const period = overview?.service_period;
  // The period and the cancellation flag are guarded with && because their fields are read
  // directly: without a period or an overview, that reading would throw. The other entries hand a
  // possible undefined to their formatter.
  return (
    <Facts
      items={{
        Plan: humanLabel(overview?.plan_key),
        "Stripe status": humanLabel(overview?.stripe_status),
        "Paid through": formatDateTime(overview?.paid_through),
        "Service period": period && `${formatDateTime(period.start)} to ${formatDateTime(period.end)}`,
        "Cancels at period end": overview && yesOrNo(overview.cancel_at_period_end),
        Dunning: humanLabel(overview?.dunning?.state),
        Recurring: formatCents(overview?.amount_cents, overview?.currency),
      }}
    />
  );
}

/**
 * Expects a subscription that is there; the billing section checks for it first. Without a dispute
 * the entry says "none", which tells that case apart from a dispute whose state is missing. The
 * button hands the whole row to the drawer, under the Stripe subscription's id.
 */
function Subscription({ subscription }: { subscription: Unchecked<SubscriptionRow> }) {
  return (
    <div className="console-box console-figure">
      <Facts
        items={{
          Plan: humanLabel(subscription.plan_key),
          Status: humanLabel(subscription.stripe_status),
          Environment: subscription.environment,
          "Period ends": formatDateTime(subscription.current_period_end),
          "Cancels at period end": yesOrNo(subscription.cancel_at_period_end),
          "Stripe subscription": subscription.stripe_subscription_id,
          "Stripe customer": subscription.stripe_customer_id,
          Dispute: subscription.dispute ? humanLabel(subscription.dispute.state) : "none",
        }}
      />
      <div className="console-row">
        <Button size="small" onClick={() => show(subscription.stripe_subscription_id, subscription)}>
          Open the subscription record
        </Button>
      </div>
    </div>
  );
}
