import { memo, type ReactNode } from "react";
import type { Overview, Unchecked } from "#contract/account/staffAnswers.ts";
import { Button, PillTabs, tabPanelProps } from "../../ui/index.ts";
import { formatCount, humanLabel, listOf } from "../formats.ts";
import { BreakdownList } from "../widgets/breakdownList.tsx";
import { DataTable } from "../widgets/dataTable.tsx";
import { FilterBar } from "../widgets/filterBar.tsx";
import { KpiGrid } from "../widgets/kpiGrid.tsx";
import { Failure, Placeholder } from "../widgets/panelStates.tsx";
import { SeriesChart } from "../widgets/seriesChart.tsx";
import type { Report } from "./report.ts";
import { useReport } from "./useReport.ts";

/** What most tabs are: a filter bar, tiles, charts, breakdowns and a paged table. */
export function ReportView<Summary>({ report }: { report: Report<Summary> }) {
  const { filter, table, overview, list, ...act } = useReport(report);
  const { tab, tables, independent } = report;
  const eitherLoads = overview.loading || list.loading;
  const hasStrip = tables.length > 1;
  const cursor = list.data?.next_cursor;
  const stripId = `developer-${tab}`;

  return (
    <>
      <FilterBar
        filter={filter}
        fields={report.fields}
        busy={independent && hasStrip ? overview.loading : eitherLoads}
        onChange={act.change}
        onApply={act.apply}
        onReset={act.reset}
      />
      {independent ? (
        <Failure message={overview.error} />
      ) : (
        <Failure message={overview.error ?? list.error} onRetry={act.apply} />
      )}
      {overview.data ? (
        <OverviewFigures figures={report.figures} overview={overview.data} bucket={filter.bucket} />
      ) : (
        !independent && (overview.loading || list.data) && <Placeholder loading={overview.loading} />
      )}
      {hasStrip && (
        <PillTabs
          tabs={tables.map(({ id, label = id }) => ({ id, label }))}
          active={table.id}
          onSelect={act.choose}
          idPrefix={stripId}
          label={`${humanLabel(tab)} tables`}
        />
      )}
      {independent && (overview.data || list.error !== overview.error) && <Failure message={list.error} />}
      <div {...(hasStrip && tabPanelProps(stripId, table.id, table.id))}>
        <DataTable
          key={table.id}
          {...table}
          rows={list.data?.rows}
          empty={list.data ? table.empty : "Nothing to show yet."}
          loading={list.loading}
          sorting={filter}
          onSort={act.sort}
        />
      </div>
      <div className="console-row console-note">
        {cursor && (
          <Button
            size="small"
            disabled={independent ? list.loading : eitherLoads}
            onClick={() => act.more(cursor)}
          >
            Load more
          </Button>
        )}
        {cursor && !independent && <span>{formatCount(listOf(list.data?.rows).length)} shown</span>}
        {table.footnote && <p className="console-footnote">{table.footnote(list.data)}</p>}
      </div>
    </>
  );
}

interface FiguresProps<Summary> extends Pick<Report<Summary>, "figures"> {
  overview: Unchecked<Overview<Summary>>;
  bucket: string | undefined;
}

/** Not drawn again for every key that is typed into the filter. */
const OverviewFigures = memo(<Summary,>({ figures, overview, bucket }: FiguresProps<Summary>) => {
  const { kpis, charts, breakdowns } = figures((overview.summary ?? {}) as Unchecked<Summary>);
  return (
    <>
      <KpiGrid items={kpis} />
      <div className="console-columns">
        {charts.map((chart) => (
          <SeriesChart key={chart.title} {...chart} points={overview.series} bucket={bucket} />
        ))}
      </div>
      <div className="console-breakdowns">
        {breakdowns.map(([title, key, format]) => (
          <BreakdownList key={key} title={title} breakdown={overview.breakdowns?.[key]} format={format} />
        ))}
      </div>
    </>
  );
}) as <Summary>(props: FiguresProps<Summary>) => ReactNode;
