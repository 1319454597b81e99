import type { DeveloperCommand } from "#contract/account/commands.ts";
import type { DeveloperFilter } from "#contract/account/staff.ts";
import type { RowPage, Unchecked } from "#contract/account/staffAnswers.ts";
import type { BreakdownFormat } from "../widgets/breakdownList.tsx";
import type { DataTableProps } from "../widgets/dataTable.tsx";
import type { FilterField } from "../widgets/filterFields.tsx";
import type { Kpi } from "../widgets/kpiGrid.tsx";
import type { Chart } from "../widgets/seriesChart.tsx";

/** The description of a filtered tab: its fields, the figures of its overview, and its tables. */
export interface Report<Summary> {
  tab: "accounts" | "revenue" | "clips" | "storage" | "events" | "utm" | "errors";
  fields: FilterField[];
  figures: (summary: Unchecked<Summary>) => Figures;
  /** The first is shown first; several get a strip to choose from. */
  tables: ReportTable[];
  /**
   * The overview and the table are read, fail and wait each for itself, in pages of the service's own size.
   * Otherwise they do all that together, in pages of 50.
   */
  independent?: boolean;
}

export interface Figures {
  kpis: Kpi[];
  charts: Chart[];
  breakdowns: [title: string, key: string, format?: BreakdownFormat][];
}

type ListType = Exclude<Extract<DeveloperCommand, { limit?: number }>["type"], "developer.email.list">;

export interface ReportTable<Row = object>
  extends Pick<DataTableProps<Row>, "caption" | "columns" | "empty" | "onSelect"> {
  /** Ends the names of the table's command and panel. */
  id: "list" | "invoices" | "ledger" | "subscriptions" | "accounts" | "objects";
  /** In the strip. */
  label?: string;
  footnote?: (page: Unchecked<RowPage<Row>> | null) => string;
}

/** Tables of different rows stand in one list; each only ever meets its own. */
export const reportTable = <Row>(table: ReportTable<Row>) => table as unknown as ReportTable;

const PAGE_SIZE = 50;

export const panelOf = ({ tab }: Pick<Report<unknown>, "tab">, table?: ReportTable) =>
  `${tab}:${table?.id ?? "overview"}`;

export const overviewCommand = (
  { tab }: Pick<Report<unknown>, "tab">,
  filter: DeveloperFilter,
): DeveloperCommand => ({
  type: `developer.${tab}.overview`,
  filter,
});

export function listCommand(
  { tab, independent }: Pick<Report<unknown>, "tab" | "independent">,
  table: ReportTable,
  { bucket: _, ...filter }: DeveloperFilter,
  cursor?: string,
): DeveloperCommand {
  const type = `developer.${tab}.${table.id}` as ListType;
  const next = cursor ? { cursor } : {};
  return independent ? { type, filter: { ...filter, ...next } } : { type, filter, limit: PAGE_SIZE, ...next };
}
