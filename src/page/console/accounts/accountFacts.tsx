import type {
  DeveloperAccountDetail,
  DeveloperAccountRow,
  InvoiceRow,
  Unchecked,
} from "#contract/account/staffAnswers.ts";
import { formatCents, joinPresent, listOf, NOT_RECORDED } from "../formats.ts";
import { Ago } from "../widgets/ago.tsx";
import { stateChip } from "../widgets/chip.tsx";

export type Detail = Unchecked<DeveloperAccountDetail>;
type Account = Unchecked<DeveloperAccountRow>;

export const ACCOUNTS_PANEL = "accounts:list";
export const accountDetailPanel = (accountId: string) => `accounts:detail:${accountId}`;

/** The service records who reads an account. So it is read as it is opened and where an action needs it, never by itself. */
export const accountDetailCommand = (account_id: string) =>
  ({ type: "developer.accounts.get", account_id }) as const;

export const statusChip = stateChip(
  { success: ["active"], destructive: ["locked", "deleted"], warning: ["deletion_pending"] },
  { otherwise: "outline" },
);

export const fullName = (account: Account) =>
  joinPresent([account.first_name, account.last_name], " ") || NOT_RECORDED;

export const handleOf = ({ username }: Pick<Account, "username">) => (username ? `@${username}` : null);

export const lastLogin = ({ last_login_at }: Account) =>
  last_login_at ? <Ago time={last_login_at} /> : "never";

export const liveSessions = (detail: Detail) =>
  listOf(detail.sessions).filter((session) => !session.revoked_at);

export const invoiceName = (invoice: Unchecked<InvoiceRow>) => invoice.number ?? invoice.id ?? NOT_RECORDED;

const paidCents = (invoice: Unchecked<InvoiceRow>) => invoice.amount_paid_cents ?? invoice.amount_due_cents;

export const paidAmount = (invoice: Unchecked<InvoiceRow>) =>
  formatCents(paidCents(invoice), invoice.currency);
