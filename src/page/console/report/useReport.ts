import { useEffect, useEffectEvent, useState } from "react";
import type { DeveloperFilter } from "#contract/account/staff.ts";
import type { Overview, RowPage } from "#contract/account/staffAnswers.ts";
import { useDeveloperStore, usePanel } from "../developerStore.ts";
import { DEFAULT_FORM, type FilterForm, questionOf } from "../timeRange.ts";
import type { Sorting } from "../widgets/dataTable.tsx";
import { listCommand, overviewCommand, panelOf, type Report, type ReportTable } from "./report.ts";

/**
 * Reads a report when its tab is shown, and again as the operator filters, sorts and pages. A changed filter counts only
 * once it is applied: until then sorting, paging and the other tables keep to the filter that was applied last.
 */
export function useReport<Summary>(report: Report<Summary>) {
  const { load, loadMore, clearPanel, setForm } = useDeveloperStore.getState();
  const form = useDeveloperStore((state) => state.forms[report.tab]) ?? DEFAULT_FORM;
  const [asked, setAsked] = useState(() => ({ form, question: questionOf(form) }));
  const [table, setTable] = useState(report.tables[0]!);
  const overview = usePanel<Overview<Summary>>(panelOf(report));
  const list = usePanel<RowPage<object>>(panelOf(report, table));

  const readTable = (which: ReportTable, by: DeveloperFilter) =>
    void load(panelOf(report, which), listCommand(report, which, by));

  function read(by: DeveloperFilter) {
    void load(panelOf(report), overviewCommand(report, by));
    readTable(table, by);
  }

  function apply(applied: FilterForm) {
    // Tables that are read only when first shown would keep the rows of the former filter, or of an earlier visit.
    for (const other of report.isReadAsOne ? [] : report.tables)
      if (other !== table) clearPanel(panelOf(report, other));
    const question = questionOf(applied);
    setAsked({ form: applied, question });
    read(question);
  }

  const readFirst = useEffectEvent(() => apply(form));
  useEffect(() => readFirst(), []);

  return {
    form,
    isApplied: JSON.stringify(form) === JSON.stringify(asked.form),
    bucket: overview.filter?.bucket,
    sorting: list.filter,
    table,
    overview,
    list,
    change: (patch: Partial<FilterForm>) => setForm(report.tab, { ...form, ...patch }),
    apply: () => apply(form),
    reset() {
      setForm(report.tab, DEFAULT_FORM);
      apply(DEFAULT_FORM);
    },
    sort(sorting: Sorting) {
      const question = { ...asked.question, ...sorting };
      setAsked({ form: { ...asked.form, ...sorting }, question });
      setForm(report.tab, { ...form, ...sorting });
      if (report.isReadAsOne) read(question);
      else readTable(table, question);
    },
    choose(id: ReportTable["id"]) {
      const chosen = report.tables.find((one) => one.id === id)!;
      const held = useDeveloperStore.getState().panels[panelOf(report, chosen)]?.data;
      setTable(chosen);
      if (report.isReadAsOne || !held) readTable(chosen, asked.question);
    },
    more: (cursor: string) =>
      void loadMore(panelOf(report, table), listCommand(report, table, list.filter ?? {}, cursor)),
  };
}
