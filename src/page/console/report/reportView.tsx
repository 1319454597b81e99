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

/**
 * What most tabs are: a filter bar, tiles, a paged table, charts and breakdowns. `children` belong to the table; what
 * was found stands above what it looks like from afar, so that it is in sight.
 */
export function ReportView<Summary>({ report, children }: { report: Report<Summary>; children?: ReactNode }) {
  const { form, bucket, sorting, table, overview, list, ...act } = useReport(report);
  const { tab, tables, pageSize, isReadAsOne } = report;
  const eitherLoads = overview.loading || list.loading;
  const hasStrip = tables.length > 1;
  const cursor = list.data?.next_cursor;
  const stripId = `developer-${tab}`;
  const figures = overview.data?.summary && { figures: report.figures, overview: overview.data };

  return (
    <>
      <FilterBar
        form={form}
        fields={report.fields}
        busy={hasStrip && !isReadAsOne ? overview.loading : eitherLoads}
        onChange={act.change}
        onApply={act.apply}
        onReset={act.reset}
      />
      {isReadAsOne ? (
        <Failure message={overview.error ?? list.error} onRetry={act.apply} />
      ) : (
        <Failure message={overview.error} />
      )}
      {figures ? <Tiles {...figures} /> : isReadAsOne && <Placeholder loading={overview.loading} />}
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
      {!isReadAsOne && <Failure message={list.error} />}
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
      {figures && <Charts {...figures} bucket={bucket} />}
    </>
  );
}

interface FiguresProps<Summary> extends Pick<Report<Summary>, "figures"> {
  overview: Unchecked<Overview<Summary>>;
}

const figuresOf = <Summary,>({ figures, overview }: FiguresProps<Summary>) =>
  figures((overview.summary ?? {}) as Unchecked<Summary>);

/** Neither is drawn again for every key that is typed into the filter. */
const Tiles = memo(<Summary,>(props: FiguresProps<Summary>) => <KpiGrid items={figuresOf(props).kpis} />) as <
  Summary,
>(
  props: FiguresProps<Summary>,
) => ReactNode;

const Charts = memo(
  <Summary,>({ bucket, ...props }: FiguresProps<Summary> & { bucket: string | undefined }) => {
    const { charts, breakdowns } = figuresOf(props);
    const { series, breakdowns: shares } = props.overview;
    return (
      <>
        {charts.map((chart) => (
          <SeriesChart key={chart.title} {...chart} points={series} bucket={bucket} />
        ))}
        <div className="console-breakdowns">
          {breakdowns.map(([title, key, format]) => (
            <BreakdownList key={key} title={title} breakdown={shares?.[key]} format={format} />
          ))}
        </div>
      </>
    );
  },
) as <Summary>(props: FiguresProps<Summary> & { bucket: string | undefined }) => ReactNode;
