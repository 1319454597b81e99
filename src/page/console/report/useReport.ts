import { useEffect, useEffectEvent, useState } from "react";
import type { DeveloperFilter } from "#contract/account/staff.ts";
import type { Overview, RowPage } from "#contract/account/staffAnswers.ts";
import { useDeveloperStore, usePanel } from "../developerStore.ts";
import { defaultDeveloperFilter } from "../timeRange.ts";
import type { Sorting } from "../widgets/dataTable.tsx";
import { listCommand, overviewCommand, panelOf, type Report, type ReportTable } from "./report.ts";

/** Reads a report when its tab is shown, and again as the operator filters, sorts and pages. */
export function useReport<Summary>(report: Report<Summary>) {
  const { load, loadMore, clearPanel, setFilter, resetFilter } = useDeveloperStore.getState();
  const [untouched] = useState(defaultDeveloperFilter);
  const filter = useDeveloperStore((state) => state.filters[report.tab]) ?? untouched;
  const [table, setTable] = useState(report.tables[0]!);
  const overview = usePanel<Overview<Summary>>(panelOf(report));
  const list = usePanel<RowPage<object>>(panelOf(report, table));

  const readTable = (which: ReportTable, by: DeveloperFilter) =>
    void load(panelOf(report, which), listCommand(report, which, by));

  function read(by: DeveloperFilter) {
    void load(panelOf(report), overviewCommand(report, by));
    readTable(table, by);
  }

  function apply(by: DeveloperFilter) {
    for (const other of report.tables) if (other !== table) clearPanel(panelOf(report, other));
    read(by);
  }

  const readFirst = useEffectEvent(() => read(filter));
  useEffect(() => readFirst(), []);

  return {
    filter,
    table,
    overview,
    list,
    change: (patch: DeveloperFilter) => setFilter(report.tab, patch),
    apply: () => apply(filter),
    reset: () => apply(resetFilter(report.tab)),
    sort(sorting: Sorting) {
      // The whole filter, so that the next page is read over the same window as the first.
      const sorted = { ...filter, ...sorting };
      setFilter(report.tab, sorted);
      if (report.independent) readTable(table, sorted);
      else read(sorted);
    },
    choose(id: ReportTable["id"]) {
      const chosen = report.tables.find((one) => one.id === id)!;
      const held = useDeveloperStore.getState().panels[panelOf(report, chosen)]?.data;
      setTable(chosen);
      if (!report.independent || !held) readTable(chosen, filter);
    },
    more: (cursor: string) =>
      void loadMore(panelOf(report, table), listCommand(report, table, filter, cursor)),
  };
}
