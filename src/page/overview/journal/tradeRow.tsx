import { ArrowDownRight, ArrowUpRight, ChevronRight } from "lucide-react";
import { tickerOf } from "#model/trades.ts";
import { dateAndTime } from "../../logic/clipFacts.ts";
import { formatPnl, localTime, TONE_CLASSES, tone } from "../../logic/formats.ts";
import { useVelmoraStore } from "../../store/index.ts";
import type { JournalTrade } from "./journal.ts";

const timeOnly = localTime({ hour: "numeric", minute: "2-digit" });

export interface TradeRowProps {
  trade: JournalTrade;
  /** The date stands above the row already. */
  compact?: boolean;
}

/** One trade; a press opens its clip. */
export function TradeRow({ trade, compact = false }: TradeRowProps) {
  const openEditor = useVelmoraStore((state) => state.openEditor);
  const { clip, side, closedAt, pnl, unit } = trade;
  const long = side === "long";
  return (
    <li>
      <button type="button" className="journal-trade" onClick={() => openEditor(clip)}>
        <span className={`journal-side ${TONE_CLASSES[long ? "up" : "down"]}`} aria-hidden>
          {long ? <ArrowUpRight /> : <ArrowDownRight />}
        </span>
        <span className="journal-trade-text">
          <span className="journal-trade-name">
            <strong className="vl-truncate" dir="auto">
              {tickerOf(trade)}
            </strong>{" "}
            <small>{side}</small>
          </span>
          <small className="vl-num">{(compact ? timeOnly : dateAndTime)(closedAt)}</small>
        </span>
        <b className={`vl-num ${TONE_CLASSES[tone(pnl)]}`}>{formatPnl(pnl, unit)}</b>
        <ChevronRight aria-hidden />
      </button>
    </li>
  );
}
