/*
 * Answers staff reads about stored clips: totals per account, a list of single clips, and an
 * overview. All start from the same selection of clips, which the time window does not narrow.
 * Sizes come from the four numbers kept on each clip, added up per clip, per kind or per bucket.
 * Purged clips remain in the two lists, but the overview counts them only as tombstones.
 */
import type {
  BytesByKind,
  Overview,
  StorageAccountRow,
  StorageObjectRow,
  StorageSummary,
} from "#contract/account/staffAnswers.ts";
import { allClips } from "../world/ownTraders.ts";
import { DAY_MS, iso, type StoredClip, type World } from "../world/world.ts";
import { atLeast, breakdown, distinct, is, Query, type Read, type Rules, sum } from "./query.ts";

/**
 * The bucket that holds each kind of file. The bytes_by_bucket figures in storageOverview spell
 * out the same mapping by hand, so the two must change together.
 */
const BUCKETS = { source: "media", thumbnail: "media", export: "renders", public: "public" };

export const bytesOf = ({ sizes }: StoredClip): number =>
  sizes.source + sizes.thumbnail + sizes.exports + sizes.public;

/**
 * The clip calls its rendered files exports, while the answer calls that kind export.
 */
export const bytesByKind = (clips: StoredClip[]): BytesByKind => ({
  source: sum(clips, (clip) => clip.sizes.source),
  export: sum(clips, (clip) => clip.sizes.exports),
  thumbnail: sum(clips, (clip) => clip.sizes.thumbnail),
  public: sum(clips, (clip) => clip.sizes.public),
});

/**
 * Names only the kinds that take up space. A clip with a source of 80 bytes, a thumbnail of 1 and
 * nothing else gives source and thumbnail, both in media, and objectCount gives 2 for it.
 */
function bucketsOf(clip: StoredClip): Record<string, string> {
  const bytes = bytesByKind([clip]);
  return Object.fromEntries(Object.entries(BUCKETS).filter(([kind]) => bytes[kind as keyof BytesByKind] > 0));
}

const objectCount = (clip: StoredClip) => Object.values(clip.sizes).filter(Boolean).length;
const isUploading = (clip: StoredClip) => clip.sync_state === "uploading";

/**
 * A clip can lie in several buckets and have several kinds, and one match is enough to pass.
 */
const RULES: Rules<StoredClip> = {
  storage_bucket: is((clip) => Object.values(bucketsOf(clip))),
  kind: is((clip) => Object.keys(bucketsOf(clip))),
  sync_state: is((clip) => clip.sync_state),
  retention_state: is((clip) => clip.retention_state),
  min_bytes: atLeast(bytesOf),
};

/** The clips that are stored today. The time window bounds the charts only. */
function selectStored(world: World, parameters: URLSearchParams) {
  const query = new Query(world, parameters, RULES);
  return { query, clips: query.select(allClips(world), RULES, (clip) => clip.account.id) };
}

export const listStorageAccounts: Read = (world, parameters) => {
  const { query, clips } = selectStored(world, parameters);
  // The map keeps one entry per account id. Accounts come from the selected clips, so one without
  // any gets no row.
  const rows = [...new Map(clips.map(({ account }) => [account.id, account])).values()].map(
    (account): StorageAccountRow => {
      const own = clips.filter((clip) => clip.account.id === account.id);
      // own holds at least the clip that brought its account here, so the last upload exists. ISO
      // times sort correctly as text.
      return {
        account,
        clips: own.length,
        bytes_total: sum(own, bytesOf),
        bytes: bytesByKind(own),
        last_upload_at: own
          .map((clip) => clip.created_at)
          .sort()
          .at(-1)!,
        open_uploads: sum(own, isUploading),
      };
    },
  );
  // Rows are ordered by bytes unless asked otherwise, and created_at then means the last upload.
  return query.page(rows, { bytes: (row) => row.bytes_total, created_at: (row) => row.last_upload_at });
};

export const listStorageObjects: Read = (world, parameters) => {
  const { query, clips } = selectStored(world, parameters);
  // Paging comes before the mapping, so the detailed sizes and buckets are worked out only for the
  // clips on the page.
  const page = query.page(clips, { bytes: bytesOf, created_at: (clip) => clip.created_at });
  const rows = page.rows.map((clip): StorageObjectRow => {
    const { id, clip_id, account, content_type, created_at, sync_state, retention_state } = clip;
    const stored = { bytes_total: bytesOf(clip), bytes: bytesByKind([clip]), buckets: bucketsOf(clip) };
    return { id, clip_id, account, ...stored, content_type, created_at, sync_state, retention_state };
  });
  return { ...page, rows };
};

export function storageOverview(world: World, parameters: URLSearchParams): Overview<StorageSummary> {
  const { query, clips } = selectStored(world, parameters);
  // Clips waiting to be purged are still stored, so they count here as well as in purge_scheduled.
  const kept = clips.filter((clip) => clip.retention_state !== "purged");
  const leaving = clips.filter((clip) => clip.retention_state === "pending_purge");
  const [total_bytes, kinds] = [sum(kept, bytesOf), bytesByKind(kept)];
  // An upload still open a day after its clip was created counts as expired.
  const yesterday = iso(world.now - DAY_MS);
  // Lives outside the callback so that it carries over from one bucket to the next, which needs
  // series to call them in time order. It starts at 0, so it shows growth within the window: 10
  // and then 5 bytes added give 10 and 15.
  let cumulative_bytes = 0;
  return {
    summary: {
      total_bytes,
      bytes_by_kind: kinds,
      bytes_by_bucket: { media: kinds.source + kinds.thumbnail, renders: kinds.export, public: kinds.public },
      object_count: sum(kept, objectCount),
      clip_count: kept.length,
      accounts_with_media: distinct(kept, (clip) => clip.account.id),
      avg_bytes_per_clip: Math.round(total_bytes / Math.max(1, kept.length)),
      open_uploads: sum(kept, isUploading),
      expired_uploads_pending: sum(kept, (clip) => isUploading(clip) && clip.created_at < yesterday),
      purge_scheduled: { bytes: sum(leaving, bytesOf), clips: leaving.length },
      tombstones: clips.length - kept.length,
    },
    series: query.series((within) => {
      const added = kept.filter((clip) => within(clip.created_at));
      const bytes_added = sum(added, bytesOf);
      cumulative_bytes += bytes_added;
      return {
        bytes_added,
        cumulative_bytes,
        objects_added: sum(added, objectCount),
        clips_created: added.length,
      };
    }),
    breakdowns: {
      by_account: breakdown(kept, (clip) => clip.account.email, bytesOf),
      by_content_type: breakdown(kept, (clip) => clip.content_type, bytesOf),
      by_retention_state: breakdown(kept, (clip) => clip.retention_state, bytesOf),
      by_sync_state: breakdown(kept, (clip) => clip.sync_state, bytesOf),
    },
  };
}
