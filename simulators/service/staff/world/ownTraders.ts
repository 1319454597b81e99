import type { Account } from "../../accounts.ts";
import { type CloudClip, recordOf } from "../../library/clipLibrary.ts";
import { noteActivity } from "./rows.ts";
import { iso, type StoredClip, type World } from "./world.ts";

/** Shows the accounts that really use this service in the staff console, beside the made-up ones. */

/** Answers a function that notes what these accounts have done since it last ran. */
export function followOwnTraders(world: World): () => void {
  const { accounts, activity, sessions } = world.state;
  let [seenSessions, seenActivity] = [0, 0];
  return () => {
    for (const { account, installation, created_at } of sessions.all.slice(seenSessions)) {
      const { platform, app_version } = installation;
      world.habits.set(account, { platform, app_version, ip: "127.0.0.1", marketing_email: true });
      world.note(account, {
        source: "accounts",
        kind: "account.signed_in",
        at: created_at,
        summary: `${account.email} signed in`,
      });
    }
    for (const { event_id, type, trade, expected_account_id, occurred_at } of activity.slice(seenActivity)) {
      const facts = {
        ticker: String(trade.ticker ?? "unknown"),
        direction: String(trade.direction ?? "unknown"),
        pnl: typeof trade.pnl === "number" ? trade.pnl : null,
      };
      noteActivity(world, accounts.byId(expected_account_id)!, type, facts, {
        id: event_id,
        at: String(occurred_at),
      });
    }
    [seenSessions, seenActivity] = [sessions.all.length, activity.length];
  };
}

export const allClips = (world: World): StoredClip[] => [
  ...world.clips,
  ...Array.from(world.state.clips.all, (clip) => storedClipOf(world, clip)),
];

function storedClipOf(world: World, clip: CloudClip): StoredClip {
  const { cloud_id, account, facts, objects, post, views } = clip;
  const size = (...files: ({ size: number } | undefined)[]) =>
    files.reduce((bytes, file) => bytes + (file?.size ?? 0), 0);
  return {
    id: cloud_id,
    clip_id: facts.id,
    account: { id: account.id, email: account.email, username: account.username },
    symbol: facts.symbol,
    direction: facts.direction,
    pnl: { ...facts.pnl, known: facts.pnl.proven },
    captured_at: facts.captured_at,
    created_at: facts.captured_at,
    posted_at: post?.posted_at ?? null,
    unposted_at: null,
    public_url: post ? `${world.state.origins.site}/c/${cloud_id}` : null,
    views,
    sizes: {
      source: size(objects.source, objects.editable_source, objects.editable_camera),
      thumbnail: size(objects.thumbnail),
      exports: size(objects.export),
      public: size(post?.video, post?.poster),
    },
    sync_state: recordOf(clip).state,
    retention_state: "active",
    has_export: objects.export !== undefined,
    content_type: (objects.export ?? objects.source)?.content_type ?? "",
    platform: world.habits.get(account)?.platform ?? "",
    app_version: facts.origin_version,
  };
}

/** Takes a posted clip down. Answers whether the account had posted one with this id. */
export function unpostClip(world: World, account: Account, id: string): boolean {
  const uploaded = world.state.clips.find(account, id);
  if (uploaded?.post) {
    world.state.clips.unpost(uploaded);
    return true;
  }
  const clip = world.clips.find(
    (one) => one.account.id === account.id && (one.id === id || one.clip_id === id),
  );
  if (!clip?.posted_at) return false;
  Object.assign(clip, {
    posted_at: null,
    public_url: null,
    unposted_at: iso(world.now),
    sizes: { ...clip.sizes, public: 0 },
  });
  return true;
}
