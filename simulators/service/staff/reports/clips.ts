/*
 * Answers the staff's questions about clips, as a list or as figures. selectClips applies the
 * filters first and the time window second, and hands back both results. The overview takes its
 * running totals from the unwindowed clips and its breakdowns from the windowed ones.
 */
import type { ClipsSummary, Overview } from "#contract/account/staffAnswers.ts";
import { allClips } from "../world/ownTraders.ts";
import type { StoredClip, World } from "../world/world.ts";
import { atLeast, breakdown, distinct, is, Query, type Read, type Rules, sum } from "./query.ts";
import { bytesByKind } from "./storage.ts";

/**
 * Zero is a sign of its own, and a missing amount counts as unknown even when the result is marked
 * known.
 */
function pnlSign({ pnl: { known, amount } }: StoredClip): string {
  if (!known || amount === null) return "unknown";
  return amount > 0 ? "positive" : amount < 0 ? "negative" : "zero";
}

/**
 * A rule may offer several values for one clip: a known gain of 42 answers to both positive and
 * known.
 */
const RULES: Rules<StoredClip> = {
  // Rejects no clip, since selectClips deals with the scope itself. It is listed because a filter
  // without a rule is refused.
  scope: () => true,
  symbol: is((clip) => clip.symbol),
  direction: is((clip) => clip.direction),
  pnl: is((clip) => [pnlSign(clip), clip.pnl.known && "known"]),
  sync_state: is((clip) => clip.sync_state),
  retention_state: is((clip) => clip.retention_state),
  object_kind: is((clip) => Object.entries(bytesByKind([clip])).map(([kind, bytes]) => bytes > 0 && kind)),
  min_views: atLeast((clip) => clip.views),
  has_export: is((clip) => clip.has_export),
  app_version: is((clip) => clip.app_version),
  platform: is((clip) => clip.platform),
};

function selectClips(world: World, parameters: URLSearchParams) {
  const query = new Query(world, parameters, RULES);
  const clips = query.select(allClips(world), RULES, (clip) => clip.account.id);
  // The scope decides which time the window applies to: creation for all clips, posting otherwise.
  const listed = clips.filter((clip) =>
    query.covers(query.get("scope") === "all" ? clip.created_at : clip.posted_at),
  );
  return { query, clips, listed };
}

export const listClips: Read = (world, parameters) => {
  const { query, listed } = selectClips(world, parameters);
  return query.page(listed, {
    created_at: (clip) => clip.created_at,
    posted_at: (clip) => clip.posted_at,
    pnl: (clip) => clip.pnl.amount,
    views: (clip) => clip.views,
  });
};

export function clipsOverview(world: World, parameters: URLSearchParams): Overview<ClipsSummary> {
  const { query, clips, listed } = selectClips(world, parameters);
  // Taken from the clips before the window, so the figure does not change with the scope. The
  // chart counts these same clips, which is why its buckets can add up to posted_in_range.
  const posted = clips.filter((clip) => query.covers(clip.posted_at));
  return {
    summary: {
      posted_total: sum(clips, (clip) => clip.posted_at !== null),
      posted_in_range: posted.length,
      views_total: sum(clips, (clip) => clip.views),
      unposted_in_range: sum(clips, (clip) => query.covers(clip.unposted_at)),
      clips_total: clips.length,
      clips_synced: sum(clips, (clip) => clip.sync_state === "ready"),
      accounts_posting: distinct(posted, (clip) => clip.account.id),
    },
    series: query.series((within) => ({
      posted: sum(posted, (clip) => within(clip.posted_at)),
      clips_created: sum(clips, (clip) => within(clip.created_at)),
    })),
    breakdowns: {
      by_symbol: breakdown(listed, (clip) => clip.symbol),
      by_direction: breakdown(listed, (clip) => clip.direction),
      by_pnl_sign: breakdown(listed, pnlSign),
      by_platform: breakdown(listed, (clip) => clip.platform),
      by_sync_state: breakdown(listed, (clip) => clip.sync_state),
    },
  };
}
