/*
 * Describes the clips tab as a report and hands it to ReportView, which does the reading and the
 * layout. Since isReadAsOne is set, a new sort order reads the overview along with the rows. The
 * cell functions below the report are hoisted declarations, so its columns can name them before
 * they appear. They take unchecked rows and must cope with missing fields.
 */
import type { ClipRow, ClipsSummary, Unchecked } from "#contract/account/staffAnswers.ts";
import { showRecord } from "../developerStore.ts";
import {
  formatBytes,
  formatCount,
  formatDateTime,
  formatMoney,
  isNumber,
  joinPresent,
  upToTwoDecimals,
} from "../formats.ts";
import { type Report, reportTable } from "../report/report.ts";
import { ReportView } from "../report/reportView.tsx";
import { stateChip } from "../widgets/chip.tsx";
import { multiField, numberField, selectField, textField, yesNoField } from "../widgets/filterFields.tsx";
import { countKpi } from "../widgets/kpiGrid.tsx";
import {
  ACCOUNT_FIELD,
  APP_VERSION_FIELD,
  accountLabel,
  DIRECTIONS,
  inWords,
  PLATFORM_FIELD,
  RETENTION_FIELD,
  SYNC_STATE_FIELD,
  syncStateChip,
} from "./vocabulary.tsx";

/**
 * The space is part of the suffix: points give "12 pts", while percent gives "12%" without one.
 */
const PNL_SUFFIXES: Record<string, string> = { points: " pts", ticks: " ticks", percent: "%" };

const directionChip = stateChip({ success: ["long"], destructive: ["short"] }, { label: String });

/**
 * Built once at module level, so its identity is stable and the figures memoised in ReportView are
 * not worked out anew on each render.
 */
const CLIPS: Report<ClipsSummary> = {
  tab: "clips",
  pageSize: 50,
  isReadAsOne: true,
  fields: [
    selectField("Scope", "scope", { posted: "Posted only", all: "Every clip" }, "Posted (default)"),
    ACCOUNT_FIELD,
    textField("Symbol", "symbol", "EURUSD"),
    multiField("Direction", "direction", DIRECTIONS),
    selectField("P&L", "pnl", {
      known: "Proved",
      unknown: "Not proved",
      positive: "Winners",
      negative: "Losers",
      zero: "Break even",
    }),
    SYNC_STATE_FIELD,
    RETENTION_FIELD,
    multiField("Object kind", "object_kind", inWords("source", "thumbnail", "export")),
    numberField("Minimum views", "min_views"),
    yesNoField("Has export", "has_export"),
    APP_VERSION_FIELD,
    PLATFORM_FIELD,
  ],
  // Runs only once a summary is there. Each breakdown pairs a title with the key under which the
  // overview's breakdowns are looked up, and chart series name their points by key in the same
  // way, so these keys must match the answer.
  figures: (summary) => ({
    kpis: [
      countKpi("Posted", summary.posted_total, "all time"),
      countKpi("Posted in range", summary.posted_in_range, "this window"),
      countKpi("Views", summary.views_total, "all time"),
      countKpi("Unposted in range", summary.unposted_in_range, "taken down in this window"),
      countKpi("Clips", summary.clips_total, "every cloud clip"),
      countKpi("Synced", summary.clips_synced, "uploaded and verified"),
      countKpi("Accounts posting", summary.accounts_posting, "in this window"),
    ],
    charts: [
      {
        title: "Posted and created",
        series: [
          { key: "posted", label: "Posted", kind: "bar" },
          { key: "clips_created", label: "Created" },
        ],
      },
    ],
    breakdowns: [
      ["By symbol", "by_symbol"],
      ["By direction", "by_direction"],
      ["By P&L", "by_pnl_sign"],
      ["By platform", "by_platform"],
      ["By sync state", "by_sync_state"],
    ],
  }),
  tables: [
    reportTable<ClipRow>({
      id: "list",
      caption: "Clips",
      empty: "No clips matched this filter.",
      // A clip without a symbol is titled "Clip" followed by its id.
      onSelect: (clip) => showRecord(joinPresent([clip.symbol ?? "Clip", clip.clip_id], " "), clip),
      columns: [
        { header: "Symbol", cell: (clip) => clip.symbol },
        { header: "Direction", cell: (clip) => directionChip(clip.direction) },
        { header: "P&L", cell: pnlCell, numeric: true, sortKey: "pnl" },
        { header: "Account", cell: (clip) => accountLabel(clip.account) },
        { header: "Captured", cell: (clip) => formatDateTime(clip.captured_at) },
        { header: "Created", cell: (clip) => formatDateTime(clip.created_at), sortKey: "created_at" },
        {
          header: "Posted",
          // Only a missing date gets these words; the column still sorts by posted_at.
          cell: (clip) => (clip.posted_at ? formatDateTime(clip.posted_at) : "not posted"),
          sortKey: "posted_at",
        },
        { header: "Views", cell: (clip) => formatCount(clip.views), numeric: true, sortKey: "views" },
        { header: "Stored", cell: (clip) => formatBytes(clipStoredBytes(clip)), numeric: true },
        { header: "State", cell: (clip) => syncStateChip(clip.sync_state) },
        { header: "Retention", cell: (clip) => clip.retention_state },
        { header: "Export", cell: (clip) => (clip.has_export ? "yes" : "no") },
        { header: "Public page", cell: publicPageCell },
        { header: "App", cell: (clip) => clip.app_version },
      ],
    }),
  ],
};

export const ClipsTab = () => <ReportView report={CLIPS} />;

/**
 * Money is formatted with its currency; other units get a suffix from PNL_SUFFIXES, and a unit
 * that is not listed there gets none, so the bare number is shown.
 */
function pnlCell({ pnl }: Unchecked<ClipRow>) {
  // Both the flag and a numeric amount are needed. A known zero passes and is shown as break even,
  // not as unproved.
  if (!pnl?.known || !isNumber(pnl.amount)) return <span className="console-faint">not proved</span>;
  const { amount, unit, currency } = pnl;
  // Above zero is profit and below zero is loss; exactly zero takes the muted style.
  return (
    <span className={amount > 0 ? "vl-profit" : amount < 0 ? "vl-loss" : "vl-muted"}>
      {unit === "currency"
        ? formatMoney(amount, currency, upToTwoDecimals)
        : upToTwoDecimals(amount) + (PNL_SUFFIXES[unit ?? ""] ?? "")}
    </span>
  );
}

/**
 * Adds up the four sizes, but only if all are numbers: 1000, 200, 300 and 500 give 2000. With one
 * of them missing the result is undefined, since a partial sum would pass for the full size.
 */
function clipStoredBytes({ sizes }: Unchecked<ClipRow>) {
  const parts = [sizes?.source, sizes?.thumbnail, sizes?.exports, sizes?.public];
  // The reduce needs no starting value, as the list has four entries in every case.
  return parts.every(isNumber) ? parts.reduce((sum, bytes) => sum + bytes) : undefined;
}

/**
 * The link opens a new browsing context; its rel keeps the opened page from reaching this window
 * or learning the referrer.
 */
function publicPageCell({ public_url }: Unchecked<ClipRow>) {
  if (!public_url) return "not public";
  return (
    <a className="console-link" href={public_url} target="_blank" rel="noopener noreferrer">
      open
    </a>
  );
}
