import { useEffect } from "react";
import type { BroadcastRow, RowPage, Unchecked } from "#contract/account/staffAnswers.ts";
import { Button } from "../../ui/index.ts";
import { useDeveloperStore, usePanel } from "../developerStore.ts";
import { formatCount, formatDateTime, joinPresent, listOf, NOT_RECORDED } from "../formats.ts";
import { type Column, DataTable } from "../widgets/dataTable.tsx";
import { ReadFailure } from "../widgets/panelStates.tsx";
import { EMAIL_HISTORY_PANEL, FIRST_PAGE, readHistory } from "./history.ts";

const DELIVERY_WORDS = [
  ["sent", "sent"],
  ["queued", "queued"],
  ["retrying", "retrying"],
  ["dead_letter", "undeliverable"],
  ["cancelled", "cancelled"],
] as const;

const COLUMNS: Column<BroadcastRow>[] = [
  { header: "Subject", cell: (row) => row.subject },
  { header: "Reason", cell: (row) => row.reason },
  { header: "Kind", cell: (row) => (row.essential ? "Service notice" : "Broadcast") },
  { header: "Test", cell: (row) => (row.test_only ? "Test only" : "Live") },
  { header: "Recipients", cell: (row) => formatCount(row.recipient_count), numeric: true },
  { header: "Skipped", cell: (row) => formatCount(listOf(row.skipped).length), numeric: true },
  { header: "Delivery", cell: describeDelivery },
  { header: "Undeliverable", cell: (row) => formatCount(row.delivery?.dead_letter ?? 0), numeric: true },
  { header: "Sent", cell: (row) => formatDateTime(row.created_at) },
];

const { loadMore, inspect } = useDeveloperStore.getState();

export function EmailHistory() {
  const panel = usePanel<RowPage<BroadcastRow>>(EMAIL_HISTORY_PANEL);
  const { data, loading } = panel;
  const cursor = data?.next_cursor;
  useEffect(readHistory, []);
  return (
    <section className="console-stack" aria-label="Sent messages">
      <ReadFailure panel={panel} onRetry={readHistory} />
      <DataTable
        caption="Messages sent from the control plane"
        empty={data ? "Nothing has been sent from here yet." : "Nothing to show yet."}
        columns={COLUMNS}
        rows={data?.rows}
        loading={loading}
        onSelect={({ id, subject }) =>
          inspect(subject ?? NOT_RECORDED, { type: "developer.email.get", broadcast_id: id ?? "" })
        }
      />
      {cursor && (
        <div className="console-row">
          <Button
            size="small"
            disabled={loading}
            onClick={() => loadMore(EMAIL_HISTORY_PANEL, { ...FIRST_PAGE, cursor })}
          >
            {loading ? "Loading" : "Load more"}
          </Button>
        </div>
      )}
    </section>
  );
}

function describeDelivery({ delivery }: Unchecked<BroadcastRow>) {
  if (!delivery) return null;
  const parts = DELIVERY_WORDS.map(([state, word]) =>
    delivery[state] ? `${formatCount(delivery[state])} ${word}` : null,
  );
  return joinPresent(parts, ", ") || "nothing queued";
}
