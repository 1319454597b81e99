import type { ClipRecord, PnlUnit } from "#model/clip.ts";
import { areThroughout, cameraTimes, hasCameraPicture, type SourceRange } from "#model/effectiveEdit.ts";
import { EM_DASH, plainNumber } from "#model/tradeFigures.ts";
import { type ClipTrade, heldSeconds, knownTicker, tradesOf } from "#model/trades.ts";
import { formatPnl, localTime } from "../../../logic/formats.ts";
import { formatTimecode } from "../../model/view.ts";

const clock = localTime({ hour: "2-digit", minute: "2-digit", second: "2-digit", hourCycle: "h23" });
const day = localTime({ weekday: "short", day: "numeric", month: "short", year: "numeric" });

const moment = (write: (time: number) => string, time: number) =>
  Number.isNaN(time) ? EM_DASH : write(time);
const amount = (value: number | undefined, unit?: PnlUnit) =>
  value === undefined ? EM_DASH : formatPnl(value, unit);

/** What was observed of the trade, or of each trade of a merged clip, by label. What never was is a dash. */
export function tradeFacts(clip: ClipRecord): Record<string, string | number> {
  const { merge, verified } = clip;
  const trades = tradesOf(clip);
  const ofEach = (tell: (trade: ClipTrade) => string) => [...new Set(trades.map(tell))].join(" + ");
  // A merged clip has a single file. What counts are the parts that it was joined from.
  const segments: { durationSeconds: number }[] = merge?.parts ?? clip.segments;
  const opened = Math.min(...trades.map(({ openedAt }) => Date.parse(openedAt)));
  const closed = Date.parse(clip.closedAt);
  const onDisk = segments.reduce((sum, { durationSeconds }) => sum + durationSeconds, 0);
  const { filmed, voiced } = cameraTimes(clip);
  const inParts = (stretches?: readonly SourceRange[]) =>
    !stretches || areThroughout(stretches, { start: 0, end: clip.durationSeconds }) ? "" : " in parts";
  const sound = clip.webcamHasAudio ? `, with audio${inParts(voiced)}` : "";
  const camera = hasCameraPicture(clip) ? `Recorded${inParts(filmed)}${sound}` : "Audio only";
  return {
    symbol: ofEach((trade) => knownTicker(trade) || EM_DASH),
    side: ofEach(({ side }) => (side === "long" ? "Long" : "Short")),
    quantity: ofEach(({ quantity }) => plainNumber(quantity)),
    "realised P&L": amount(clip.pnl, clip.pnlUnit),
    "take profit": ofEach(({ takeProfit }) => amount(takeProfit?.value, takeProfit?.unit)),
    "stop loss": ofEach(({ stopLoss }) => amount(stopLoss?.value, stopLoss?.unit)),
    started: moment(clock, opened),
    ended: moment(clock, closed),
    day: moment(day, opened),
    "in trade": formatTimecode(heldSeconds(clip)),
    "media on disk": `${segments.length} part${segments.length === 1 ? "" : "s"} · ${onDisk.toFixed(1)}s`,
    camera: clip.webcamPath ? camera : EM_DASH,
    "P&L samples": clip.pnlTimeline?.length || EM_DASH,
    "verified export": verified ? `${verified.width}×${verified.height} ${verified.codec}` : EM_DASH,
  };
}
