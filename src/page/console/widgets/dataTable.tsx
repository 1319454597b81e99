import { memo, type ReactNode } from "react";
import type { DeveloperFilter } from "#contract/account/staff.ts";
import type { Unchecked } from "#contract/account/staffAnswers.ts";
import { classes, Spinner } from "../../ui/index.ts";
import { listOf, type Maybe } from "../formats.ts";
import { recorded } from "./facts.tsx";
import "./dataTable.css";

export interface Column<Row> {
  header: string;
  /** What the cell shows. An empty cell reads "not recorded". */
  cell: (row: Unchecked<Row>) => ReactNode;
  /** The value of the filter's `sort` that sorts by this column. */
  sortKey?: string;
  numeric?: boolean;
}

export type Sorting = Pick<DeveloperFilter, "sort" | "order">;

export interface DataTableProps<Row> {
  caption: string;
  columns: Column<Row>[];
  rows: Maybe<Unchecked<Row>[]>;
  empty: string;
  loading?: boolean;
  /** What a press on a row's first cell does. */
  onSelect: (row: Unchecked<Row>) => void;
  /** The order in which the service sent the rows; the table itself never sorts. */
  sorting?: Sorting;
  onSort?: (sorting: Sorting) => void;
}

export function DataTable<Row>(props: DataTableProps<Row>) {
  const { caption, columns, empty, loading = false, onSelect, sorting = {}, onSort } = props;
  const rows = listOf(props.rows);
  if (rows.length === 0 && !loading) return <p className="console-box console-empty">{empty}</p>;
  return (
    <div className="console-box data-table" aria-busy={loading}>
      <table>
        <caption className="vl-visually-hidden">{caption}</caption>
        <thead>
          <tr>
            {columns.map((column) => (
              <Header key={column.header} column={column} sorting={sorting} onSort={onSort} />
            ))}
          </tr>
        </thead>
        <tbody className="vl-selectable">
          {rows.map((row, position) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: rows hold no state, and pages may repeat an id
            <TableRow key={position} row={row} columns={columns} onSelect={onSelect} />
          ))}
        </tbody>
      </table>
      {rows.length === 0 && (
        <div className="console-empty">
          <Spinner />
        </div>
      )}
    </div>
  );
}

function Header<Row>({
  column: { header, sortKey, numeric },
  sorting,
  onSort,
}: { column: Column<Row>; sorting: Sorting } & Pick<DataTableProps<Row>, "onSort">) {
  const order = sortKey && sortKey === sorting.sort ? (sorting.order ?? "desc") : undefined;
  return (
    <th
      scope="col"
      className={classes(numeric && "data-table-numeric")}
      aria-sort={order && (order === "asc" ? "ascending" : "descending")}
    >
      {sortKey && onSort ? (
        <button
          type="button"
          onClick={() => onSort({ sort: sortKey, order: order === "desc" ? "asc" : "desc" })}
        >
          {header}
          {order && (order === "asc" ? " ↑" : " ↓")}
        </button>
      ) : (
        header
      )}
    </th>
  );
}

type RowProps<Row> = Pick<DataTableProps<Row>, "columns" | "onSelect"> & { row: Unchecked<Row> };

/** Not drawn again for every key that is typed into the filter, nor for every further page. */
const TableRow = memo(<Row,>({ row, columns, onSelect }: RowProps<Row>) => (
  <tr>
    {columns.map(({ header, cell, numeric }, index) => (
      <td key={header} className={classes(numeric && "data-table-numeric")}>
        {index === 0 ? (
          <button type="button" className="console-link" onClick={() => onSelect(row)}>
            {recorded(cell(row))}
          </button>
        ) : (
          recorded(cell(row))
        )}
      </td>
    ))}
  </tr>
)) as <Row>(props: RowProps<Row>) => ReactNode;
