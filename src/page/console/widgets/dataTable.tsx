import { memo, type ReactNode, useState } from "react";
import type { DeveloperFilter } from "#contract/account/staff.ts";
import type { Unchecked } from "#contract/account/staffAnswers.ts";
import { classes, Spinner } from "../../ui/index.ts";
import { listOf, type Maybe } from "../formats.ts";
import { recorded } from "./facts.tsx";
import "./dataTable.css";

export interface Column<Row> {
  header: string;
  /** Nothing reads "not recorded". */
  cell: (row: Unchecked<Row>) => ReactNode;
  /** The filter's `sort` that this column stands for. */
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
  /** How the rows were read; the table itself never sorts. */
  sorting?: Sorting;
  onSort?: (sorting: Sorting) => void;
}

export function DataTable<Row>(props: DataTableProps<Row>) {
  const { caption, columns, empty, loading = false, onSelect, sorting = {}, onSort } = props;
  const rows = listOf(props.rows);
  const [opened, setOpened] = useState<Unchecked<Row>>();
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
            <TableRow
              // biome-ignore lint/suspicious/noArrayIndexKey: rows hold no state, and pages may repeat an id
              key={position}
              row={row}
              columns={columns}
              isOpened={row === opened}
              onOpened={setOpened}
              onSelect={onSelect}
            />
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

interface RowProps<Row> extends Pick<DataTableProps<Row>, "columns" | "onSelect"> {
  row: Unchecked<Row>;
  /** The last one: whoever has read it finds their place again. */
  isOpened: boolean;
  onOpened: (row: Unchecked<Row>) => void;
}

/** Not drawn again for every key that is typed into the filter, nor for every further page. */
const TableRow = memo(<Row,>({ row, columns, isOpened, onOpened, onSelect }: RowProps<Row>) => {
  const open = () => {
    onOpened(row);
    onSelect(row);
  };
  return (
    <tr aria-current={isOpened || undefined}>
      {columns.map(({ header, cell, numeric }, index) => (
        <Cell key={header} numeric={numeric} onOpen={index === 0 ? open : undefined}>
          {recorded(cell(row))}
        </Cell>
      ))}
    </tr>
  );
}) as <Row>(props: RowProps<Row>) => ReactNode;

const LONGEST_UNCUT_TEXT = 40;

function Cell({
  numeric,
  onOpen,
  children,
}: {
  numeric?: boolean;
  onOpen?: () => void;
  children: ReactNode;
}) {
  const mayBeCut = typeof children === "string" && children.length > LONGEST_UNCUT_TEXT;
  return (
    <td className={classes(numeric && "data-table-numeric")} title={mayBeCut ? children : undefined}>
      {onOpen ? (
        <button type="button" className="console-link" onClick={onOpen}>
          {children}
        </button>
      ) : (
        children
      )}
    </td>
  );
}
