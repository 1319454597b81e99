/*
 * Shows the server errors report and, between its table and its charts, the detail of the row that
 * was opened. Opening a row sets a local flag and loads a panel of its own in the developer store;
 * the answer comes back through usePanel and is drawn as a child of ReportView. Closing undoes
 * both halves, the flag and the panel.
 */
import { useMemo, useState } from "react";
import type {
  ErrorsSummary,
  ServerErrorDetail,
  ServerErrorRow,
  Unchecked,
} from "#contract/account/staffAnswers.ts";
import { useDeveloperStore, usePanel } from "../developerStore.ts";
import { type Report, reportTable } from "../report/report.ts";
import { ReportView } from "../report/reportView.tsx";
import { useOpenedRecord } from "../useOpenedRecord.ts";
import { numbersField, optionsOf, selectField, textField } from "../widgets/filterFields.tsx";
import { countKpi, troubleKpi } from "../widgets/kpiGrid.tsx";
import { ReadFailure } from "../widgets/panelStates.tsx";
import { durationOf, ErrorDetail, routeOf, statusChip } from "./errorDetail.tsx";
import { timeColumns } from "./timeColumns.tsx";
import { ACCOUNT_FIELD, inWords } from "./vocabulary.tsx";

/**
 * Load, read and clear must all use this one key, or the detail would be written to one panel and
 * looked for in another.
 */
const ERRORS_DETAIL_PANEL = "errors:detail";

/**
 * A function rather than a constant, because opening a row needs the state of the mounted tab.
 */
const errorsReport = (open: (failure: Unchecked<ServerErrorRow>) => void): Report<ErrorsSummary> => ({
  tab: "errors",
  pageSize: 50,
  isReadAsOne: true,
  fields: [
    textField("Route", "route", "/v1/clips/{clipId}"),
    selectField("Method", "method", optionsOf(["GET", "POST", "PUT", "PATCH", "DELETE"], String)),
    numbersField("Status", "status", [500, 502, 503, 504]),
    selectField("Code", "code", inWords("internal", "service_unavailable", "timeout")),
    ACCOUNT_FIELD,
    textField("Request id", "request_id"),
    textField("Search", "search", "error text"),
  ],
  // The tiles vary in number: after the fixed ones comes one for each status in the summary, so
  // counts for 500 and 503 add two. A summary without by_status adds none.
  figures: (summary) => ({
    kpis: [
      {
        ...countKpi("Errors", summary.total, "in this window"),
        tone: summary.total ? "negative" : "positive",
      },
      troubleKpi("Panics", summary.panics, "negative"),
      countKpi("Routes affected", summary.unique_routes),
      countKpi("Accounts affected", summary.affected_accounts),
      // Keys that are numbers come in ascending order.
      ...Object.entries(summary.by_status ?? {}).map(([status, count]) =>
        countKpi(`Status ${status}`, count),
      ),
    ],
    charts: [
      {
        title: "Failures",
        series: [
          { key: "count", label: "Errors", kind: "bar", color: "warning" },
          { key: "panics", label: "Panics", color: "destructive" },
        ],
      },
    ],
    breakdowns: [
      ["By route", "by_route"],
      ["By code", "by_code"],
      ["By client", "by_client"],
    ],
  }),
  tables: [
    reportTable<ServerErrorRow>({
      id: "list",
      caption: "Server errors",
      empty: "Nothing failed in this window.",
      footnote: "Newest first, always. Open a row for the stack.",
      onSelect: open,
      columns: [
        ...timeColumns<ServerErrorRow>((row) => row.occurred_at),
        { header: "Status", cell: statusChip, numeric: true },
        { header: "Route", cell: routeOf },
        { header: "Code", cell: (row) => row.code },
        { header: "Account", cell: (row) => row.account_id || "no account" },
        { header: "Request id", cell: (row) => row.request_id },
        { header: "Duration", cell: durationOf, numeric: true },
      ],
    }),
  ],
});

export function ErrorsTab() {
  // Kept in the component and not in the store, so a visit to the tab starts with the detail
  // closed even if the panel still holds data.
  const [isOpen, setOpen] = useState(false);
  const { data, loading, error, loadedAt } = usePanel<ServerErrorDetail>(ERRORS_DETAIL_PANEL);
  // Gets false while the detail is closed or loading, and afterwards the error or, without one,
  // the data. Its value therefore changes when there is something new to show.
  const place = useOpenedRecord<HTMLDivElement>(isOpen && !loading && (error ?? data));
  // ReportView memoises its figures by the report, so a new one on each render would defeat that.
  // The empty list is enough: the callback uses only setOpen, which React keeps stable, and the
  // store, which it asks at the time of the click.
  const report = useMemo(
    () =>
      errorsReport(({ id }) => {
        setOpen(true);
        void useDeveloperStore
          .getState()
          .load(ERRORS_DETAIL_PANEL, { type: "developer.errors.get", error_id: id ?? "" });
      }),
    [],
  );
  // Clearing the panel also drops an answer that is still under way, and keeps this failure from
  // being shown when another row is opened.
  const close = () => {
    setOpen(false);
    useDeveloperStore.getState().clearPanel(ERRORS_DETAIL_PANEL);
  };

  // The key of the detail changes with the error or the failure's id, so another failure mounts a
  // new block and the copy label starts afresh. The negative tabIndex lets script focus the block
  // without adding it to the tab order.
  return (
    <ReportView report={report}>
      {isOpen && (error || data) && (
        <div key={error ?? data?.id} className="console-stack" ref={place} tabIndex={-1}>
          <ReadFailure panel={{ error, loadedAt }} />
          {data && <ErrorDetail failure={data} onClose={close} />}
        </div>
      )}
    </ReportView>
  );
}
