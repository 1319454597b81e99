/*
 * Describes the events tab as one constant report and renders it below links to two live tabs. The
 * report holds the filter fields, a function that turns a loaded summary into tiles, a chart and
 * breakdowns, and one table of rows. ReportView receives it whole, so the component keeps no state
 * of its own. Picking a row hands that row to showRecord.
 */
import type { EventRow, EventsSummary } from "#contract/account/staffAnswers.ts";
import { showRecord } from "../developerStore.ts";
import { humanLabel, joinPresent } from "../formats.ts";
import { type Report, reportTable } from "../report/report.ts";
import { ReportView } from "../report/reportView.tsx";
import { stateChip } from "../widgets/chip.tsx";
import { commaListField, multiField, selectField, textField } from "../widgets/filterFields.tsx";
import { countKpi, troubleKpi } from "../widgets/kpiGrid.tsx";
import { TabLinks } from "./tabLinks.tsx";
import { timeColumns } from "./timeColumns.tsx";
import { ACCOUNT_FIELD, APP_VERSION_FIELD, DIRECTIONS, inWords, PLATFORM_FIELD } from "./vocabulary.tsx";

/**
 * The order here is the order of the filter choices, the count tiles and the chart series. Each
 * string is also a key into by_source, so a new entry must match the name that the summary uses.
 * sourceChip lists the same five by hand and has to be extended separately.
 */
const EVENT_SOURCES = ["activity", "audit", "billing", "email", "accounts"];

/**
 * With String as its labeller the chip shows a source as it is stored, while the tiles and the
 * chart pass the same word through humanLabel.
 */
const sourceChip = stateChip(
  { info: ["activity"], outline: ["audit"], success: ["billing"], warning: ["email"], violet: ["accounts"] },
  { label: String },
);

const EVENTS: Report<EventsSummary> = {
  tab: "events",
  pageSize: 50,
  isReadAsOne: true,
  fields: [
    multiField("Sources", "sources", inWords(...EVENT_SOURCES)),
    commaListField("Kinds", "kinds", "trade_started, clip.unpost"),
    ACCOUNT_FIELD,
    commaListField("Actor type", "actor_type", "operator, account"),
    textField("Actor id", "actor_id"),
    textField("Subject type", "subject_type", "account"),
    textField("Subject id", "subject_id"),
    textField("Request id", "request_id"),
    textField("Ticker", "ticker", "EURUSD"),
    selectField("Direction", "direction", DIRECTIONS),
    PLATFORM_FIELD,
    APP_VERSION_FIELD,
    textField("IP", "ip"),
    textField("Search", "search", "reason, summary or ticker"),
  ],
  // A missing by_source and a missing source inside it are kept apart. With { audit: 3 } the audit
  // tile gets 3 and the billing tile gets 0, but without by_source the five tiles get undefined,
  // so an unknown count is not passed on as zero.
  figures: ({ total, by_source, activity, errors }) => ({
    kpis: [
      countKpi("Events", total, "in this window"),
      ...EVENT_SOURCES.map((source) => countKpi(humanLabel(source), by_source && (by_source[source] ?? 0))),
      countKpi("Trades started", activity?.trades_started),
      countKpi("Trades exited", activity?.trades_exited),
      countKpi("Exports", activity?.exports),
      countKpi("Level changes", activity?.level_changes),
      troubleKpi("Errors", errors, "negative"),
    ],
    charts: [
      {
        title: "Events by source",
        series: [
          ...EVENT_SOURCES.map((key) => ({ key, label: humanLabel(key) })),
          { key: "errors", label: "Errors", color: "destructive" },
        ],
      },
    ],
    breakdowns: [
      ["By kind", "by_kind"],
      ["By platform", "by_platform"],
      ["By app version", "by_app_version"],
      ["By ticker", "by_ticker"],
    ],
  }),
  tables: [
    reportTable<EventRow>({
      id: "list",
      caption: "Events",
      empty: "No events matched this filter.",
      footnote:
        "Sources are merged by time and paged with one cursor. Open a row to read the stored document.",
      // The title joins source and kind with a space, as in "activity trade_started".
      onSelect: (event) => showRecord(joinPresent([event.source, event.kind], " "), event),
      columns: [
        ...timeColumns<EventRow>((event) => event.at),
        { header: "Source", cell: (event) => sourceChip(event.source) },
        { header: "Kind", cell: (event) => event.kind },
        { header: "Summary", cell: (event) => event.summary },
        {
          header: "Account",
          // An empty string falls through here as null does: an email of "" with the id "a1" shows
          // "a1".
          cell: (event) => event.account_email || event.account_id || "no account",
        },
      ],
    }),
  ],
};

export function EventsTab() {
  return (
    <>
      <TabLinks
        label="Watch events as they happen"
        tabs={["live-activity", "live-audit"]}
        primary="live-activity"
      >
        The live views stream the same events over a websocket.
      </TabLinks>
      <ReportView report={EVENTS} />
    </>
  );
}
