/*
 * Defines table columns once for rows of billing, invoices and the ledger, each pairing a header
 * with a cell that formats one row.
 */
import type { BillingRow, InvoiceRow, LedgerRow } from "#contract/account/staffAnswers.ts";
import { formatCents, formatDateTime, humanLabel, joinPresent } from "../formats.ts";
import type { Column } from "../widgets/dataTable.tsx";

/** The columns that the revenue tab's tables share with each other and with an account's billing. */

export const CUSTOMER: Column<BillingRow> = {
  header: "Account",
  // Falls back to the id only when the email is null or undefined; an empty email would be shown
  // as it is.
  cell: (row) => row.account_email ?? row.account_id,
};
export const ENVIRONMENT: Column<BillingRow> = {
  header: "Environment",
  cell: (row) => humanLabel(row.environment),
};
/**
 * Asks only for created_at, so it fits any kind of row that has that field.
 */
export const CREATED: Column<{ created_at: string }> = {
  header: "Created",
  cell: (row) => formatDateTime(row.created_at),
};
export const DUE: Column<InvoiceRow> = {
  header: "Due",
  cell: (row) => formatCents(row.amount_due_cents, row.currency),
  numeric: true,
};

/**
 * Checked with satisfies rather than annotated, so the compiler still knows each key by name.
 */
export const LEDGER = {
  when: { header: "When", cell: (row) => formatDateTime(row.occurred_at) },
  kind: { header: "Kind", cell: (row) => humanLabel(row.kind) },
  amount: { header: "Amount", cell: (row) => formatCents(row.amount_cents, row.currency), numeric: true },
  plan: {
    header: "Plan",
    // A missing or empty plan key gets words instead of a label.
    cell: (row) => (row.plan_key ? humanLabel(row.plan_key) : "not applicable"),
  },
  actor: { header: "Actor", cell: (row) => joinPresent([row.actor?.kind, row.actor?.id], " ") },
  reason: { header: "Reason", cell: (row) => row.reason },
} satisfies Record<string, Column<LedgerRow>>;
