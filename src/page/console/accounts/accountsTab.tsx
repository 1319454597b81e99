import { ArrowLeft } from "lucide-react";
import { useLayoutEffect, useMemo, useRef, useState } from "react";
import {
  type AccountsSummary,
  type DeveloperAccountRow,
  PAID_PLANS,
  type RowPage,
} from "#contract/account/staffAnswers.ts";
import { Button } from "../../ui/index.ts";
import { showRecord, usePanel } from "../developerStore.ts";
import { formatCount, formatDateTime, listOf, NOT_RECORDED, yesOrNo } from "../formats.ts";
import { type Report, reportTable } from "../report/report.ts";
import { ReportView } from "../report/reportView.tsx";
import { dunningChip, inWords, planChip, STRIPE_STATUS_FIELD } from "../tabs/vocabulary.tsx";
import { Chip } from "../widgets/chip.tsx";
import { dateField, multiField, textField, yesNoField } from "../widgets/filterFields.tsx";
import { countKpi, troubleKpi } from "../widgets/kpiGrid.tsx";
import { AccountDetail } from "./accountDetail.tsx";
import { ACCOUNTS_PANEL, fullName, lastLogin, statusChip } from "./accountFacts.tsx";

const accountsReport = (open: (accountId: string) => void): Report<AccountsSummary> => ({
  tab: "accounts",
  fields: [
    textField("Search", "search", "Email, username, name or id"),
    multiField(
      "Status",
      "status",
      inWords("pending_email", "pending_profile", "active", "locked", "deletion_pending", "deleted"),
    ),
    multiField("Plan", "plan", { ...PAID_PLANS, none: "None" }),
    STRIPE_STATUS_FIELD,
    multiField("Dunning", "dunning_state", inWords("none", "grace", "action_required", "blocked")),
    yesNoField("Developer flag", "developer"),
    yesNoField("Email verified", "email_verified"),
    yesNoField("Cloud sync", "cloud_sync"),
    yesNoField("Marketing email", "marketing_email"),
    yesNoField("Open dispute", "has_open_dispute"),
    dateField("Registered from", "created_from"),
    dateField("Registered to", "created_to"),
    dateField("Last login from", "last_login_from"),
    dateField("Last login to", "last_login_to"),
  ],
  figures: (summary) => ({
    kpis: [
      countKpi("Accounts", summary.total, `${formatCount(summary.active)} active`),
      countKpi("Pending", summary.pending, "Email or profile unfinished"),
      troubleKpi("Locked", summary.locked, "warning"),
      troubleKpi("Deletion pending", summary.deletion_pending, "warning"),
      countKpi("Developers", summary.developers),
      countKpi("Verified", summary.verified),
      countKpi("Signed in, 7 days", summary.signed_in_7d, `${formatCount(summary.signed_in_30d)} in 30 days`),
      { ...countKpi("Paying", summary.paying), tone: "positive" },
    ],
    charts: [{ title: "Registrations", series: [{ key: "registered", label: "Registered", kind: "bar" }] }],
    breakdowns: [
      ["By status", "by_status"],
      ["By plan", "by_plan"],
      ["By platform", "by_platform"],
    ],
  }),
  tables: [
    reportTable<DeveloperAccountRow>({
      id: "list",
      caption: "Accounts matching the filter",
      empty: "No account matched this filter.",
      onSelect: (row) => open(row.id ?? ""),
      columns: [
        { header: "Email", cell: (row) => row.email, sortKey: "email" },
        { header: "Username", cell: (row) => row.username },
        { header: "Name", cell: fullName },
        { header: "Status", cell: (row) => statusChip(row.status) },
        { header: "Plan", cell: (row) => planChip(row.plan) },
        { header: "Developer", cell: (row) => (row.developer ? <Chip tone="info">Developer</Chip> : "No") },
        { header: "Verified", cell: (row) => yesOrNo(row.email_verified) },
        { header: "Dunning", cell: (row) => dunningChip(row.dunning_state) },
        { header: "Created", cell: (row) => formatDateTime(row.created_at), sortKey: "created_at" },
        { header: "Last login", cell: lastLogin, sortKey: "last_login_at" },
        {
          header: "Record",
          cell: (row) => (
            <button
              type="button"
              className="console-link"
              onClick={() => showRecord(row.email ?? NOT_RECORDED, row)}
            >
              JSON
            </button>
          ),
        },
      ],
    }),
  ],
});

export function AccountsTab() {
  const [openId, setOpenId] = useState<string | null>(null);
  const list = useRef<HTMLDivElement>(null);
  const left = useRef<{ scroll: number; row: Element | null }>(null);
  const report = useMemo(
    () =>
      accountsReport((id) => {
        const scroll = list.current?.closest("main")?.scrollTop ?? 0;
        left.current = { scroll, row: document.activeElement };
        setOpenId(id);
      }),
    [],
  );

  // An account opens at its top, and the list comes back where it was left.
  useLayoutEffect(() => {
    const isBack = openId === null && left.current;
    if (isBack && isBack.row instanceof HTMLElement) isBack.row.focus({ preventScroll: true });
    list.current?.closest("main")?.scrollTo({ top: isBack ? isBack.scroll : 0 });
  }, [openId]);

  return (
    <>
      <div ref={list} className="console-stack" hidden={openId !== null}>
        <ReportView report={report}>
          <Footnote />
        </ReportView>
      </div>
      {openId !== null && (
        <>
          <div className="console-row">
            <Button
              size="small"
              variant="ghost"
              icon={<ArrowLeft />}
              autoFocus
              onClick={() => setOpenId(null)}
            >
              Back to accounts
            </Button>
          </div>
          <AccountDetail accountId={openId} />
        </>
      )}
    </>
  );
}

function Footnote() {
  const { data } = usePanel<RowPage<DeveloperAccountRow>>(ACCOUNTS_PANEL);
  return (
    <p className="console-note">
      {formatCount(listOf(data?.rows).length)} shown
      {data && ` of ${formatCount(data.total)} matching`}. Opening an account is recorded against your name.
    </p>
  );
}
