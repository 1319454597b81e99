import { useEffect, useState } from "react";
import { Alert } from "../../ui/index.ts";
import { useDeveloperStore, usePanel } from "../developerStore.ts";
import { joinPresent, listOf } from "../formats.ts";
import { whyNotYet } from "../ground.ts";
import { Failure, ReadFailure, timeOfReading } from "../widgets/panelStates.tsx";
import { accountDetailCommand, accountDetailPanel, type Detail } from "./accountFacts.tsx";
import { isOffered, moneyMoved, newsSince, type OperatorAction } from "./operatorActions.ts";

/** How an account stands while the dialog of an action is open. The dialog reads it anew. */
export function useStanding(accountId: string, detail: Detail, action: OperatorAction) {
  const panelId = accountDetailPanel(accountId);
  const panel = usePanel(panelId);
  const load = useDeveloperStore((state) => state.load);
  const [seen] = useState(() => ({ detail, readAt: panel.loadedAt ?? 0, until: Date.now() }));
  const command = accountDetailCommand(accountId);
  const read = () => load(panelId, command);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is read once, when the dialog opens
  useEffect(() => void read(), []);

  const isReadAnew = !panel.error && (panel.loadedAt ?? 0) >= seen.until;
  const emptySections = listOf(detail.warnings);
  const isRefund = action.id === "refund_invoice";
  return {
    panel,
    read,
    /** Only money waits for another reading. The service refuses whatever else can no longer be done. */
    whyNotYet: async () => (isRefund ? whyNotYet(panelId, command, moneyMoved, { canWait: true }) : null),
    isLedgerKnown: isReadAnew && !emptySections.includes("billing"),
    /** A refund lacks the ledger that it must be counted from. */
    lacksLedger: isRefund && (panel.error !== null || (isReadAnew && emptySections.includes("billing"))),
    /** What has come since the operator saw the account, and when that was. */
    news: newsSince(seen.detail, detail, action),
    seenAt: seen.readAt,
    isPast: isReadAnew && emptySections.length === 0 && !isOffered(detail, action),
  };
}

/** What the operator must know of the account first: what is new, or that it could not be read anew. */
export function Standing({ panel, read, lacksLedger, news, seenAt, isPast }: ReturnType<typeof useStanding>) {
  if (lacksLedger) {
    const consequence = "Nothing can be refunded until the account's ledger is read.";
    return <Failure message={joinPresent([panel.error, consequence], " ")} onRetry={read} />;
  }
  if (panel.error) return <ReadFailure panel={panel} onRetry={read} />;
  if (news.length === 0 && !isPast) return null;
  return (
    <Alert tone="warning" urgent title={`New since ${timeOfReading(seenAt)}`}>
      <ul>
        {news.map((line) => (
          <li key={line}>{line}</li>
        ))}
      </ul>
      {isPast && "The account has changed, and this can no longer be done."}
    </Alert>
  );
}
