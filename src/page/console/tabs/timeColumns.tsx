import type { Unchecked } from "#contract/account/staffAnswers.ts";
import { formatDateTime, type Maybe } from "../formats.ts";
import { Ago } from "../widgets/ago.tsx";
import type { Column } from "../widgets/dataTable.tsx";

/** How long ago something happened, and when exactly. */
export const timeColumns = <Row,>(timeOf: (row: Unchecked<Row>) => Maybe<string>): Column<Row>[] => [
  { header: "When", cell: (row) => <Ago time={timeOf(row)} /> },
  { header: "Recorded", cell: (row) => formatDateTime(timeOf(row)) },
];
