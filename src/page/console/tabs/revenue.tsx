/*
 * Describes the billing tab as one report over three lists, invoices, ledger entries and
 * subscriptions, which share a filter bar and a summary. revenueFigures turns the summary into
 * tiles, charts and breakdowns, while each table opens a picked row through showRecord under a
 * title taken from that row. Amounts travel as cents and become text only when a tile, chart,
 * breakdown or cell formats them.
 */
import {
  type InvoiceRow,
  type LedgerRow,
  PAID_PLANS,
  type RevenueSummary,
  type SubscriptionRow,
  type Unchecked,
} from "#contract/account/staffAnswers.ts";
import { showRecord } from "../developerStore.ts";
import {
  formatCents,
  formatCount,
  formatDateTime,
  humanLabel,
  type Maybe,
  NOT_RECORDED,
} from "../formats.ts";
import { type Figures, type Report, reportTable } from "../report/report.ts";
import { ReportView } from "../report/reportView.tsx";
import { stateChip } from "../widgets/chip.tsx";
import { multiField, selectField, textField, upperCaseField } from "../widgets/filterFields.tsx";
import { countKpi, moneyKpi, toneAboveZero, troubleKpi } from "../widgets/kpiGrid.tsx";
import { CREATED, CUSTOMER, DUE, ENVIRONMENT, LEDGER } from "./billingColumns.tsx";
import { dunningChip, inWords, planChip, STRIPE_STATUS_FIELD } from "./vocabulary.tsx";

/**
 * Kinds with a common prefix are built from their last word, so "paid" in the invoice list becomes
 * invoice_paid; the others are written whole. The prefix is added before inWords runs, so both the
 * filter value and its label come from the full key. The values have to match the ledger's own
 * kinds exactly.
 */
const LEDGER_KIND_OPTIONS = inWords(
  ...["created", "completed", "expired"].map((step) => `checkout_${step}`),
  "subscription_activated",
  "subscription_changed",
  "cancellation_scheduled",
  "cancellation_reverted",
  "subscription_ended",
  ...["paid", "failed", "recovered", "voided", "uncollectible"].map((step) => `invoice_${step}`),
  ...["created", "updated", "failed"].map((step) => `refund_${step}`),
  ...["opened", "updated", "closed"].map((step) => `dispute_${step}`),
  "support_adjustment",
);

/**
 * The filter below also offers void, which has no tone here and so takes the default of stateChip.
 */
const invoiceChip = stateChip({
  success: ["paid"],
  warning: ["open", "draft"],
  destructive: ["uncollectible"],
});
/**
 * In Stripe the first payment of an incomplete subscription can still be made, so it is a warning.
 * An incomplete_expired one is final and therefore destructive.
 */
const subscriptionChip = stateChip({
  success: ["active"],
  warning: ["past_due", "incomplete", "paused"],
  destructive: ["unpaid", "incomplete_expired"],
});

/**
 * Falls back from the invoice number to the Stripe id and then to NOT_RECORDED. A Stripe draft has
 * no number until it is finalised, so its id stands in. The first column and the record title both
 * use this function, which keeps the two the same.
 */
const invoiceName = (row: Unchecked<InvoiceRow>) => row.number ?? row.stripe_invoice_id ?? NOT_RECORDED;

/**
 * This report leaves pageSize and isReadAsOne unset, unlike the events, storage and landings
 * reports, so the defaults of the report apply. PAID_PLANS goes in without inWords because it is
 * already an object keyed by plan.
 */
const REVENUE: Report<RevenueSummary> = {
  tab: "revenue",
  fields: [
    textField("Account", "account", "Id, email or @username"),
    selectField("Environment", "environment", inWords("test", "live"), "This process's"),
    upperCaseField("Currency", "currency", "USD"),
    selectField("Order", "order", { desc: "Newest first", asc: "Oldest first" }, "Default order"),
    multiField("Plan", "plan", PAID_PLANS),
    multiField("Invoice status", "invoice_status", inWords("draft", "open", "paid", "uncollectible", "void")),
    STRIPE_STATUS_FIELD,
    multiField("Ledger kind", "kind", LEDGER_KIND_OPTIONS),
  ],
  figures: revenueFigures,
  tables: [
    reportTable<InvoiceRow>({
      id: "invoices",
      label: "Invoices",
      caption: "Invoices matching the filter",
      empty: "No invoice matched this filter.",
      onSelect: (row) => showRecord(invoiceName(row), row),
      columns: [
        { header: "Invoice", cell: invoiceName },
        CUSTOMER,
        { header: "Status", cell: (row) => invoiceChip(row.status) },
        { header: "Paid", cell: (row) => formatCents(row.amount_paid_cents, row.currency), numeric: true },
        DUE,
        ENVIRONMENT,
        { header: "Attempts", cell: (row) => formatCount(row.attempt_count), numeric: true },
        {
          header: "Paid at",
          // A missing time is an answer here, not a gap in the data, so it reads "not paid" and
          // never reaches formatDateTime.
          cell: (row) => (row.paid_at ? formatDateTime(row.paid_at) : "not paid"),
        },
        CREATED,
      ],
    }),
    reportTable<LedgerRow>({
      id: "ledger",
      label: "Ledger",
      caption: "Billing ledger entries matching the filter",
      empty: "No ledger entry matched this filter.",
      // The kind is a title and not an identity: two invoice_paid entries open under the same
      // heading and differ only in the row passed along.
      onSelect: (row) => showRecord(row.kind ?? NOT_RECORDED, row),
      columns: [
        LEDGER.when,
        LEDGER.kind,
        CUSTOMER,
        LEDGER.amount,
        LEDGER.plan,
        LEDGER.actor,
        ENVIRONMENT,
        LEDGER.reason,
      ],
    }),
    reportTable<SubscriptionRow>({
      id: "subscriptions",
      label: "Subscriptions",
      caption: "Subscriptions matching the filter",
      empty: "No subscription matched this filter.",
      // In the last columns a row without a dunning or dispute object reads "none". When the
      // object exists its state is shown, as a chip for dunning and as plain words for a dispute.
      onSelect: (row) => showRecord(row.stripe_subscription_id ?? NOT_RECORDED, row),
      columns: [
        CUSTOMER,
        { header: "Plan", cell: (row) => planChip(row.plan_key) },
        { header: "Status", cell: (row) => subscriptionChip(row.stripe_status) },
        ENVIRONMENT,
        { header: "Period ends", cell: (row) => formatDateTime(row.current_period_end) },
        { header: "Cancels", cell: (row) => (row.cancel_at_period_end ? "At period end" : "No") },
        { header: "Dunning", cell: (row) => (row.dunning ? dunningChip(row.dunning.state) : "none") },
        { header: "Dispute", cell: (row) => (row.dispute ? humanLabel(row.dispute.state) : "none") },
        CREATED,
      ],
    }),
  ],
};

export const RevenueTab = () => <ReportView report={REVENUE} />;

/**
 * Any field of the summary may be missing, subscribers included, so values go to the tile helpers
 * and formatters as they are. No total is worked out here: net and revenue per subscriber come
 * ready-made from the summary.
 */
function revenueFigures(summary: Unchecked<RevenueSummary>): Figures {
  const { currency, subscribers } = summary;
  // Binds the summary's currency, so that a chart or breakdown can format a value without knowing
  // it.
  const money = (cents: Maybe<number>) => formatCents(cents, currency);
  // The tone comes after the spread so that it replaces any tone from moneyKpi. It is worked out
  // from the same cents that the tile shows, whereas the gross tile below is positive whatever its
  // amount.
  const loss = (label: string, cents: Maybe<number>) => ({
    ...moneyKpi(label, cents, currency),
    tone: toneAboveZero(cents, "negative"),
  });
  // The currency breakdown takes formatCents itself and not money, because its items differ in
  // currency: under a USD summary, money would format the EUR item as USD too. Entries by kind are
  // counts, so they get no money format.
  return {
    kpis: [
      { ...moneyKpi("Gross", summary.gross_cents, currency), tone: "positive" },
      loss("Refunded", summary.refunded_cents),
      loss("Disputed", summary.disputed_cents),
      moneyKpi("Net", summary.net_cents, currency),
      moneyKpi("Monthly recurring", summary.mrr_cents, currency, "A snapshot of today"),
      moneyKpi("Revenue per subscriber", summary.arpu_cents, currency),
      countKpi("Invoices paid", summary.invoices_paid),
      troubleKpi("Invoices failed", summary.invoices_failed, "warning"),
      countKpi("Subscribers", subscribers?.active, `${formatCount(subscribers?.past_due)} past due`),
      countKpi(
        "New subscriptions",
        summary.new_subscriptions,
        `${formatCount(summary.ended_subscriptions)} ended`,
      ),
    ],
    charts: [
      {
        title: "Gross, refunded and net",
        format: money,
        series: [
          { key: "gross_cents", label: "Gross", kind: "bar", color: "success" },
          { key: "refunded_cents", label: "Refunded", kind: "bar", color: "destructive" },
          { key: "net_cents", label: "Net" },
        ],
      },
      {
        title: "Invoices and subscription movement",
        series: [
          { key: "invoices_paid", label: "Paid", kind: "bar", color: "success" },
          { key: "invoices_failed", label: "Failed", kind: "bar", color: "destructive" },
          { key: "new_subscriptions", label: "New", color: "info" },
          { key: "ended_subscriptions", label: "Ended", color: "warning" },
        ],
      },
    ],
    breakdowns: [
      ["Gross by plan", "by_plan", money],
      ["Gross by currency", "by_currency", formatCents],
      ["Entries by kind", "by_kind"],
    ],
  };
}
