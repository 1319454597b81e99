import { cloudLacks } from "#contract/projectState.ts";
import type { CloudClipRecord } from "#contract/service/clips.ts";
import { isGone, isPassing, toDesktopApiError } from "#core/account/index.ts";
import { isFilledFile } from "#core/common/index.ts";
import { isClipId } from "#core/library/index.ts";
import { type ClipRecord, clipSchema, type ListedClip } from "#model/clip.ts";
import { receiptOf } from "#model/receipts.ts";
import { NO_SYMBOL } from "#model/trade.ts";
import { totalsOf, withLatestTickers } from "#model/trades.ts";
import { fromPnlReading } from "../facts/pnlReading.ts";
import type { AccountClips } from "./accountClips.ts";
import { carriedFactsOf, lacksVoice, type SavedEdit, savedLayoutOf, settledEdit } from "./savedEdit.ts";
import { followTickers, type ListedRecord, renameMergedTrades } from "./tickers.ts";

const PAGE_SIZE = 100;
/** For each answer: a library of many years has hundreds of pages. */
const ANSWER_DEADLINE_MS = 30_000;
/** A service that keeps naming further pages must not be asked for ever. */
const MAX_PAGES = 500;
/** Reading more projects would keep the next listing waiting, and the clips that it brings. */
const PROJECTS_PER_LISTING = 100;

/**
 * Gives every editable clip of the account's cloud library a record here, and each layout its newest design. It
 * forgets clips that were deleted there before they were downloaded. Answers the clips that were recorded here, and of
 * which another computer has saved another version since, and those whose version there lacks what was said here.
 */
export async function listCloudClips(
  owned: AccountClips,
  onListed: (cloud: CloudClipRecord) => void,
): Promise<string[]> {
  const listed = new Map<string, ListedRecord>();
  const { api, cloud: queue } = owned.use.account;
  const correctPost = queue.beforeListing();
  const seen = new Set<string>();
  let cursor: string | null | undefined;
  do {
    const query = { limit: PAGE_SIZE, cursor };
    const page = await owned.within(ANSWER_DEADLINE_MS, (signal) =>
      api.call((client) => client.listClips(query, { signal })),
    );
    owned.assertOwner();
    const records = page.items.filter(Boolean);
    records.forEach(correctPost);
    for (const { id, account_id, symbol, direction, opened_at, closed_at, pnl, project_revision } of records)
      if (account_id === owned.accountId)
        listed.set(id, { symbol, direction, opened_at, closed_at, pnl, project_revision });
    // Together, so that the library is not written once for each.
    await Promise.all(records.map(async (cloud) => (await adopt(owned, cloud)) && onListed(cloud)));
    cursor = page.next_cursor;
    if (cursor && (seen.has(cursor) || seen.size === MAX_PAGES))
      throw new Error("The cloud library returned a repeated page.");
    if (cursor) seen.add(cursor);
  } while (cursor);
  await forgetDeleted(owned, listed);
  await followTickers(owned, listed);
  const unheard = await readVersions(owned, listed);
  await renameMergedTrades(owned);
  const isOlder = (clip: ListedClip) => {
    const newest = listed.get(clip.id)?.project_revision ?? 0;
    const receipt = receiptOf(clip, owned.accountId);
    return !clip.cloudSource && receipt !== undefined && newest > (receipt.revision ?? 0);
  };
  // An edit that was made here stays, and the version is read once, for its layout alone.
  const isUnread = (clip: ClipRecord) =>
    cloudLacks(clip, owned.accountId) === "nothing" ||
    owned.versionsRead.get(clip.id) !== listed.get(clip.id)?.project_revision;
  const behind = owned.use.store
    .getClips(isOlder)
    .filter(isUnread)
    .map(({ id }) => id);
  for (const id of behind) owned.versionsRead.set(id, listed.get(id)!.project_revision!);
  return [...behind, ...unheard];
}

async function adopt(owned: AccountClips, cloud: CloudClipRecord): Promise<boolean> {
  const { store } = owned.use;
  const { id, project_revision: revision } = cloud;
  if (cloud.account_id !== owned.accountId || !cloud.project_available || !isClipId(id)) return false;
  if (store.isClipDeleted(id)) return false;
  const known = store.getListedClip(id);
  if (known && !known.cloudSource) return false;
  // The page has this clip already. If it were told of a thousand such clips every minute, it would stop for seconds.
  if (known?.cloudSource?.accountId === owned.accountId) return true;
  const other = store.getClip(id);
  // It holds an edit that its account's cloud library lacks.
  if (other?.cloudSource && cloudLacks(other, other.cloudSource.accountId) !== "nothing") return false;
  const clip = placeholder(cloud, owned.accountId);
  if (!clip?.cloudSource) return false;
  if (Number.isSafeInteger(revision)) clip.cloudSource.latestProjectRevision = revision!;
  return tell(owned, clip);
}

async function tell(owned: AccountClips, clip: ClipRecord): Promise<boolean> {
  await owned.use.store.upsertClip(clip);
  const stored = owned.find(clip.id);
  if (stored) owned.send({ type: "clip-created", payload: stored });
  return stored !== undefined;
}

const isIdleOf =
  ({ accountId }: AccountClips) =>
  ({ cloudSource, status }: Pick<ListedClip, "cloudSource" | "status">): boolean =>
    cloudSource?.accountId === accountId &&
    (cloudSource.downloadState === "pending" || cloudSource.downloadState === "ready") &&
    status !== "rendering";

/**
 * An account that is deleted takes its cloud copies along, and nobody could see its downloads any more. So they become this
 * computer's own before.
 */
export async function keepDownloadsOfDeleted(owned: AccountClips): Promise<void> {
  const { store, clips, account } = owned.use;
  const status = account.state.section().account.safe_profile?.account_status;
  if (status !== "deletion_pending" && status !== "deleted") return;
  for (const { id, rawPath } of store.getClips(isIdleOf(owned)))
    if (await isFilledFile(rawPath)) await clips.takeIn(id, owned.directoryFor(id)).catch(() => {});
}

/** Without a recording in the cloud or here, nothing is left of a clip. One that was downloaded is this computer's from then on. */
async function forgetDeleted(owned: AccountClips, listed: ReadonlyMap<string, ListedRecord>): Promise<void> {
  const { store, clips, account } = owned.use;
  const isIdle = isIdleOf(owned);
  for (const { id } of store.listClips((clip) => isIdle(clip) && !listed.has(clip.id))) {
    // While the pages were read, another clip's deletion may have moved this one to a page that had been read.
    const asked = owned.within(ANSWER_DEADLINE_MS, (signal) =>
      account.api.call((client) => client.getClip(id, { signal })),
    );
    const wasDeleted = await asked.then(() => false, isGone);
    owned.assertOwner();
    const clip = owned.find(id);
    if (!wasDeleted || !clip || !isIdle(clip)) continue;
    if (await isFilledFile(clip.rawPath)) {
      await account.cloud.noteGone(id).catch(() => {});
      // Another program may have a file of it open. The next listing tries again.
      await clips.takeIn(id, owned.directoryFor(id)).catch(() => {});
      continue;
    }
    await store.forgetClip(id);
    owned.send({ type: "clips-removed", payload: { ids: [id], transient: true } });
  }
}

/**
 * Reads the projects that are new here. Only they tell which trade a clip shows, its size, and a result in pips: the
 * trading journal needs them to count each trade once, also if nobody opens its clips here. And a newer version may have a
 * newer design of its layout, in which this computer draws its own clips, too. So a version counts as listed only once it
 * has been read. Answers the downloaded clips whose version does not know of a voice that was left out here.
 */
async function readVersions(
  owned: AccountClips,
  listed: ReadonlyMap<string, ListedRecord>,
): Promise<string[]> {
  const newVersionOf = ({ id, cloudSource }: ListedClip) => {
    const revision = listed.get(id)?.project_revision;
    const isNew = Number.isSafeInteger(revision) && revision !== cloudSource?.latestProjectRevision;
    return isNew ? revision! : undefined;
  };
  // Clips that have been downloaded know their trade.
  const isUntold = ({ quantity, pnlUnit, cloudSource }: ListedClip) =>
    (quantity === 0 || pnlUnit === undefined || cloudSource?.savedLayout === undefined) &&
    cloudSource?.sourceSha256 === undefined;
  const isUnread = (clip: ListedClip) =>
    clip.cloudSource?.accountId === owned.accountId &&
    (newVersionOf(clip) !== undefined || (isUntold(clip) && !owned.askedForTrade.has(clip.id)));
  const read = new Map<string, SavedEdit | undefined>();
  for (const { id } of owned.use.store.getClips(isUnread).slice(0, PROJECTS_PER_LISTING)) {
    try {
      read.set(id, await owned.within(ANSWER_DEADLINE_MS, (signal) => settledEdit(owned, id, signal)));
    } catch (error) {
      // The next listing goes on with it.
      if (!owned.isOwner || isPassing(toDesktopApiError(error))) break;
      read.set(id, undefined);
    }
    owned.askedForTrade.add(id);
  }
  // Together, so that the library is not written once for each.
  const noted = [...read].map(async ([id, saved]) => {
    const known = owned.find(id);
    if (!known) return;
    const trade = saved && (isUntold(known) ? tradeOf(saved, known) : correctedTrades(saved, known));
    const latestProjectRevision = newVersionOf(known);
    const cloudSource = { ...known.cloudSource, ...(saved && { savedLayout: savedLayoutOf(saved) }) };
    if (latestProjectRevision !== undefined)
      await tell(owned, { ...known, ...trade, cloudSource: { ...cloudSource, latestProjectRevision } });
    else if (trade) await owned.change(id, { ...trade, cloudSource });
  });
  await Promise.allSettled(noted);
  return [...read].flatMap(([id, saved]) => {
    const known = owned.find(id);
    return saved && known && lacksVoice(saved.clip, known) ? [id] : [];
  });
}

function tradeOf(saved: SavedEdit, known: ClipRecord): Partial<ClipRecord> {
  const { quantity, pnl, pnlUnit, merge } = saved.clip;
  // The cloud's record of a merged clip tells the trades of its video, which may be fewer.
  const result = merge ? totalsOf(merge.parts) : known.pnlUnit === undefined && { pnl, pnlUnit };
  return { ...carriedFactsOf(saved, known), quantity, ...result };
}

/** The tickers of a merged clip's trades that were typed on another computer, whose own clips may not be in the cloud. */
const correctedTrades = ({ clip }: SavedEdit, { merge }: ClipRecord): Partial<ClipRecord> | undefined =>
  merge && clip.merge && { merge: withLatestTickers(merge, clip.merge) };

/** A clip without footage or edit; undefined if the library could not read such a record again. */
const placeholder = (cloud: CloudClipRecord, accountId: string): ClipRecord | undefined =>
  clipSchema.safeParse({
    id: cloud.id,
    symbol: cloud.symbol || cloud.canonical_symbol || NO_SYMBOL,
    side: cloud.direction === "short" ? "short" : "long",
    quantity: 0,
    ...fromPnlReading(cloud.pnl),
    openedAt: cloud.opened_at ?? cloud.captured_at,
    closedAt: cloud.closed_at ?? cloud.captured_at,
    durationSeconds: Math.max(1, (cloud.duration_ms ?? 0) / 1000),
    segments: [],
    hasGaps: false,
    template: "clean",
    markers: [],
    status: "raw",
    cloudSource: { accountId, remote: true, downloadState: "pending" },
  }).data;
