import type { DeveloperCommand } from "#contract/account/commands.ts";
import type { DeveloperFilter } from "#contract/account/staff.ts";
import type { Unchecked } from "#contract/account/staffAnswers.ts";
import type { Maybe } from "../formats.ts";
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
  /** How many rows are read at a time; their number is shown below the table. Unless given, the service decides. */
  pageSize?: number;
  /** The overview and the table are read, and fail, as one. */
  isReadAsOne?: boolean;
}

export interface Figures {
  kpis: Kpi[];
  charts: Chart[];
  breakdowns: [title: string, key: string, format?: (value: Maybe<number>) => string][];
}

type ListType = Exclude<Extract<DeveloperCommand, { limit?: number }>["type"], "developer.email.list">;

export interface ReportTable<Row = object>
  extends Pick<DataTableProps<Row>, "caption" | "columns" | "empty" | "onSelect"> {
  /** The last part of the names of the table's command, such as "developer.revenue.ledger", and of its panel. */
  id: "list" | "invoices" | "ledger" | "subscriptions" | "accounts" | "objects";
  /** The table's name in the strip of tables; its id unless given. */
  label?: string;
  footnote?: string;
}

/** Lets tables of different rows stand in one list. Each is only ever given rows of its own. */
export const reportTable = <Row>(table: ReportTable<Row>) => table as unknown as ReportTable;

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
  { tab, pageSize }: Pick<Report<unknown>, "tab" | "pageSize">,
  table: ReportTable,
  { bucket: _, ...filter }: DeveloperFilter,
  cursor?: string,
): DeveloperCommand {
  const type = `developer.${tab}.${table.id}` as ListType;
  const next = cursor ? { cursor } : {};
  return pageSize ? { type, filter, limit: pageSize, ...next } : { type, filter: { ...filter, ...next } };
}
