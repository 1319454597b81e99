/*
 * Lays out a whole console tab from the description in its report. useReport keeps the form, the
 * chosen table and two panels, one for the overview's figures and one for the table's rows, and
 * the actions it returns go to the filter bar, the table tabs, the column headers and the paging
 * button. Whether isReadAsOne is set decides how far the two panels act as one: if so, they share
 * one failure with a retry that applies the form again.
 */
import { type ReactNode, useMemo } from "react";
import { Button, PillTabs, tabPanelProps } from "../../ui/index.ts";
import { formatCount, humanLabel, listOf } from "../formats.ts";
import { BreakdownList } from "../widgets/breakdownList.tsx";
import { DataTable } from "../widgets/dataTable.tsx";
import { FilterBar } from "../widgets/filterBar.tsx";
import { KpiGrid } from "../widgets/kpiGrid.tsx";
import { Placeholder, ReadFailure } from "../widgets/panelStates.tsx";
import { SeriesChart } from "../widgets/seriesChart.tsx";
import type { Report } from "./report.ts";
import { useReport } from "./useReport.ts";

/**
 * What most tabs are: a filter bar, tiles, a paged table, charts and breakdowns. The table comes before the charts, so
 * that what was searched for is in sight. `children` are shown below the table.
 */
export function ReportView<Summary>({ report, children }: { report: Report<Summary>; children?: ReactNode }) {
  const { form, isApplied, bucket, sorting, table, overview, list, ...act } = useReport(report);
  const { tab, tables, pageSize, isReadAsOne } = report;
  // With several tables that are read apart, only the overview makes the filter bar busy, so
  // changing or paging a table leaves it free. In the other cases either read does.
  const eitherLoads = overview.loading || list.loading;
  const hasStrip = tables.length > 1;
  // The button for more rows is shown only while the last answer left a cursor, and hands that
  // cursor back.
  const cursor = list.data?.next_cursor;
  // The tabs and the panel below them must get the same prefix, since their ids are built from it.
  const stripId = `developer-${tab}`;
  const { data } = overview;
  // Stays empty until a summary has arrived, which keeps tiles, charts and breakdowns away. The
  // report is a dependency, so a caller that builds a new one on each render would have the
  // figures worked out each time.
  const figures = useMemo(() => data?.summary && report.figures(data.summary), [report, data]);

  return (
    <>
      <FilterBar
        form={form}
        fields={report.fields}
        isApplied={isApplied}
        busy={hasStrip && !isReadAsOne ? overview.loading : eitherLoads}
        onChange={act.change}
        onApply={act.apply}
        onReset={act.reset}
      />
      {isReadAsOne ? (
        <ReadFailure panel={overview.error ? overview : list} onRetry={act.apply} />
      ) : (
        <ReadFailure panel={overview} />
      )}
      {figures ? (
        <KpiGrid items={figures.kpis} busy={overview.loading} />
      ) : (
        isReadAsOne && <Placeholder loading={overview.loading} />
      )}
      {hasStrip && (
        <div className="console-row">
          <PillTabs
            tabs={tables.map(({ id, label = id }) => ({ id, label }))}
            active={table.id}
            onSelect={act.choose}
            idPrefix={stripId}
            label={`${humanLabel(tab)} tables`}
          />
        </div>
      )}
      {!isReadAsOne && <ReadFailure panel={list} />}
      <div {...(hasStrip && tabPanelProps(stripId, table.id, table.id))}>
        <DataTable
          key={table.id}
          {...table}
          rows={list.data?.rows}
          empty={list.data ? table.empty : "Nothing to show yet."}
          loading={list.loading}
          sorting={sorting}
          onSort={act.sort}
        />
      </div>
      {table.footnote && <p className="console-note">{table.footnote}</p>}
      {cursor && (
        <div className="console-row console-note">
          <Button
            size="small"
            disabled={isReadAsOne ? eitherLoads : list.loading}
            onClick={() => act.more(cursor)}
          >
            Load more
          </Button>
          {pageSize && <span>{formatCount(listOf(list.data?.rows).length)} shown</span>}
        </div>
      )}
      {children}
      {figures && (
        <div className="console-stack" aria-busy={overview.loading}>
          {figures.charts.map((chart) => (
            <SeriesChart key={chart.title} {...chart} points={data?.series} bucket={bucket} />
          ))}
          <div className="console-breakdowns">
            {figures.breakdowns.map(([title, key, format]) => (
              <BreakdownList key={key} title={title} breakdown={data?.breakdowns?.[key]} format={format} />
            ))}
          </div>
        </div>
      )}
    </>
  );
}
