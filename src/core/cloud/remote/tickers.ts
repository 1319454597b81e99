import type { CloudClipRecord } from "#contract/service/clips.ts";
import { toDesktopApiError } from "#core/account/index.ts";
import { parseTime } from "#core/common/index.ts";
import type { ClipChanges } from "#core/library/index.ts";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
import { renamedTo } from "#model/instruments.ts";
import { NO_SYMBOL } from "#model/trade.ts";
import { isNamedAfterTrades, knownTicker, renamedAt, withTickerOf } from "#model/trades.ts";
import { cloudTickerOf } from "../facts/cloudTicker.ts";
import { isDerivedTicker, type RecordFacts, tickerOfRecord } from "../facts/mergedFacts.ts";
import { OPENING_DEADLINE_MS } from "../project/savedProject.ts";
import type { CloudClipSync } from "../sync/cloudClipSync.ts";
import type { AccountClips } from "./accountClips.ts";

/** A clip has one ticker on all computers, the one that was chosen last. It is no part of the clip's edit. */

/** Tells the cloud library of the ticker that was chosen here. */
export async function sendTicker(
  clips: ClipChanges,
  cloud: Pick<CloudClipSync, "correctSymbol">,
  clip: ClipRecord,
): Promise<"updated" | "not-synced"> {
  const answer = await cloud.correctSymbol(clip);
  if (answer === "updated")
    await clips.apply(clip.id, ({ symbol }) =>
      symbol === clip.symbol ? { cloudSymbol: undefined } : undefined,
    );
  return answer;
}

/** What is kept of a listed record until all are: those of many years come every minute, and are large. */
export type ListedRecord = RecordFacts & Pick<CloudClipRecord, "project_revision">;

/** Settles the tickers of the clips whose listed records have another, or which the cloud has yet to hear of. */
export async function followTickers(
  owned: AccountClips,
  listed: ReadonlyMap<string, ListedRecord>,
): Promise<void> {
  const isUnsettled = (clip: ListedClip) => {
    const record = listed.get(clip.id);
    if (!record || clip.cloudSymbol !== undefined) return record !== undefined;
    return !isSettled(record, clip) && (tickerOfRecord(record) !== "" || !clip.cloudSource);
  };
  // A merged clip follows its trades, so they come first. A ticker that it has not come to by then is its own.
  const unsettled = owned.use.store
    .getClips(isUnsettled)
    .toSorted((a, b) => Number(!!a.merge) - Number(!!b.merge));
  for (const { id } of unsettled) await settleTicker(owned, id).catch(() => {});
}

/** Another computer may have merged clips before it heard of a ticker that was typed for one of them. */
export async function renameMergedTrades({ use: { store, clips } }: AccountClips): Promise<void> {
  for (const { id, merge } of store.listClips((clip) => clip.merge !== undefined))
    for (const part of merge!.parts) {
      const trade = store.getListedClip(part.clipId);
      if (trade && renamedAt(trade) > renamedAt(part))
        await clips.apply(id, (latest) => withTickerOf(trade, latest)).catch(() => {});
    }
}

/**
 * Whether the cloud's ticker may stay. A merged clip is named there after the trades of its video, by the computer that sent
 * that, or that has corrected one of them. Others may know a trade by an older ticker, which must not come back.
 */
const isSettled = (record: RecordFacts, clip: ListedClip): boolean =>
  tickerOfRecord(record) === cloudTickerOf(clip) ||
  (isNamedAfterTrades(clip) && clip.cloudSymbol === undefined && isDerivedTicker(record, clip));

/** Gives the clip the cloud's ticker, or the cloud that of the clip: whichever was chosen later. */
export async function settleTicker(owned: AccountClips, id: string, signal?: AbortSignal): Promise<void> {
  const { store, clips, account } = owned.use;
  const record = await account.api.call((client) =>
    client.getClip(id, { signal, totalTimeoutMs: OPENING_DEADLINE_MS }),
  );
  const clip = store.getClip(id);
  if (!clip || (clip.cloudSource && !owned.find(id))) return;
  const inCloud = tickerOfRecord(record);
  const { symbol, cloudSymbol = NO_SYMBOL, symbolEditedAt } = clip;
  const isNewer = (parseTime(symbolEditedAt) ?? 0) > (parseTime(record.updated_at) ?? 0);
  const isOwed =
    inCloud === knownTicker({ symbol: cloudSymbol }) ||
    (clip.cloudSymbol !== undefined && isNewer) ||
    (clip.merge && isDerivedTicker(record, clip));
  if (isSettled(record, clip)) {
    if (clip.cloudSymbol !== undefined) await owned.change(id, { cloudSymbol: undefined });
  } else if (!isOwed) {
    const chosenThere = isDerivedTicker(record, clip) ? {} : { symbolEditedAt: record.updated_at };
    await owned.change(id, { ...renamedTo(inCloud, clip), ...chosenThere, cloudSymbol: undefined });
  } else if (!owned.refusedTickers.has(symbol))
    await sendTicker(clips, account.cloud, clip).catch((error) => {
      if (toDesktopApiError(error).status === 400) owned.refusedTickers.add(symbol);
    });
}
