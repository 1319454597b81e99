import type { CloudClipRecord, UpdateClipRequest } from "#contract/service/clips.ts";
import type { ListedClip } from "#model/clip.ts";
import { isNamedAfterTrades, knownTicker, tradesOf } from "#model/trades.ts";
import { cloudFactsMatch, sameInstant, tradeFacts } from "./clipRequests.ts";
import { BETWEEN, cloudTickerOf } from "./cloudTicker.ts";

/** The record of a merged clip tells the trades of one video, which may be fewer than the clip's. */

export type RecordFacts = Pick<CloudClipRecord, "symbol" | "direction" | "opened_at" | "closed_at" | "pnl">;

export const tickerOfRecord = ({ symbol }: Pick<RecordFacts, "symbol">): string => symbol?.trim() ?? "";

/** Whether nobody has typed the ticker that the cloud has: it follows from trades of a merged clip. */
export function isDerivedTicker(record: RecordFacts, clip: ListedClip): boolean {
  const inCloud = tickerOfRecord(record);
  if (inCloud.includes(BETWEEN)) return true;
  if (!clip.merge) return false;
  if (inCloud === cloudTickerOf(clip)) return true;
  const named = tradesOf(clip).filter((trade) => knownTicker(trade) === inCloud);
  const isCorrected = isNamedAfterTrades(clip) && clip.cloudSymbol !== undefined;
  // Whoever types the name of one trade for all of them changes nothing else that the record tells.
  if (cloudFactsMatch(record, clip)) return named.length > 0 && isCorrected;
  const tellsThemAlone =
    named.some(({ shown }) => shown.some(({ openedAt }) => sameInstant(openedAt, record.opened_at))) &&
    named.some(({ closedAt }) => sameInstant(closedAt, record.closed_at));
  return tellsThemAlone || isCorrected;
}

/** What the clip's record has to tell instead, to tell just the trades of `told`; nothing if it does. */
export function factsOwed(
  record: RecordFacts,
  clip: ListedClip,
  told: ListedClip,
): UpdateClipRequest | undefined {
  const { symbol, ...facts } = tradeFacts(told);
  const isNamed = isNamedAfterTrades(clip) && isDerivedTicker(record, clip);
  if (cloudFactsMatch(record, told) && (!isNamed || tickerOfRecord(record) === (symbol ?? "")))
    return undefined;
  return { ...facts, ...(isNamed && { symbol }) };
}
