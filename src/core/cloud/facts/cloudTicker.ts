import type { ListedClip } from "#model/clip.ts";
import { isNamedAfterTrades, knownTicker, tradesOf } from "#model/trades.ts";

/** The service takes no longer ticker. */
const MAX_LENGTH = 32;
export const BETWEEN = " + ";
const MORE = `${BETWEEN}…`;

/** The ticker under which the cloud library has a clip; empty where none is known. A merged clip is named after its trades. */
export function cloudTickerOf(clip: ListedClip): string {
  if (!isNamedAfterTrades(clip)) return knownTicker(clip);
  const names = [...new Set(tradesOf(clip).map(knownTicker))].filter(Boolean);
  const all = names.join(BETWEEN);
  if (all.length <= MAX_LENGTH) return all;
  while (names.join(BETWEEN).length > MAX_LENGTH - MORE.length) names.pop();
  return names.join(BETWEEN) + MORE;
}
