import type { Account } from "../../accounts.ts";
import { DAY_MS, iso, type StoredEvent, type World } from "./world.ts";

const SYMBOLS = ["NQ", "ES", "EURUSD", "BTCUSD", "MNQ", "GC", "CL", "TSLA", "GBPJPY", "NVDA"];
const MINUTE_MS = 60_000;
const LONGEST_TRADE_MS = 30 * MINUTE_MS;
const UNUSUAL_STATES = ["deleted", "uploading", "error", "deletion_pending", "verifying"];

const DEEDS: Record<string, string> = {
  trade_started: "opened",
  level_changed: "moved a level of",
  trade_exited: "closed",
  exported_clip: "exported",
};

type Trade = NonNullable<StoredEvent["trade"]>;

export function noteActivity(
  world: World,
  account: Account,
  kind: string,
  trade: Trade,
  facts: Partial<StoredEvent>,
): void {
  const { platform, app_version, ip } = world.habits.get(account) ?? {};
  const summary = `${account.email} ${DEEDS[kind]} a ${trade.direction} ${trade.ticker} trade`;
  world.note(account, { source: "activity", kind, summary, trade, platform, app_version, ip, ...facts });
}

export function someTrade({ dice }: World): Trade {
  const pnl = dice.chance(0.9) ? dice.between(-1400, 2200) / 4 : null;
  return { ticker: dice.favour(SYMBOLS), direction: dice.chance(0.56) ? "long" : "short", pnl };
}

/** An account's trades, most of them on weekdays, and the clips that some of them became. */
export function seedTrading(world: World, account: Account, joined: number, lastSeen: number): void {
  const { dice } = world;
  const trades = ((lastSeen - joined) / DAY_MS) * dice.favour([0.03, 0.08, 0.2, 0.6]);
  for (let count = 0; count < trades; count++) {
    const time = dice.between(joined, lastSeen) - LONGEST_TRADE_MS;
    // The dice are thrown alike on every day of the week, so that the world is the same whenever it is made.
    const earlier = time - dice.between(2, 6) * DAY_MS;
    const keepsWeekends = dice.chance(0.7) && earlier > joined;
    const opened = keepsWeekends && [0, 6].includes(new Date(time).getUTCDay()) ? earlier : time;
    const closed = opened + dice.between(MINUTE_MS, LONGEST_TRADE_MS - MINUTE_MS);
    const trade = someTrade(world);
    const running = { ...trade, pnl: null };
    const isExported = dice.chance(0.7);
    noteActivity(world, account, "trade_started", running, { at: iso(opened) });
    if (dice.chance(0.3))
      noteActivity(world, account, "level_changed", running, { at: iso((opened + closed) / 2) });
    noteActivity(world, account, "trade_exited", trade, { at: iso(closed) });
    if (isExported) noteActivity(world, account, "exported_clip", trade, { at: iso(closed + 20_000) });
    if (account.cloud_sync_enabled && dice.chance(0.7)) seedClip(world, account, trade, closed, isExported);
  }
}

function seedClip(world: World, account: Account, trade: Trade, closed: number, isExported: boolean): void {
  const { dice } = world;
  const { platform, app_version } = world.habits.get(account)!;
  const id = dice.id("clip");
  const sync_state = dice.chance(0.92) ? "ready" : dice.favour(UNUSUAL_STATES);
  const isKept = sync_state !== "deleted";
  const wasPosted = sync_state === "ready" && isExported && dice.chance(0.55);
  const isPosted = wasPosted && dice.chance(0.95);
  const exports = isKept && isExported ? dice.between(6e6, 48e6) : 0;
  const unit = dice.favour(["currency", "currency", "points", "ticks"]);
  world.clips.push({
    id,
    clip_id: [8, 4, 4, 4, 12].map((digits) => dice.hex(digits)).join("-"),
    account: { id: account.id, email: account.email, username: account.username },
    symbol: trade.ticker,
    direction: trade.direction,
    pnl: { known: trade.pnl !== null, amount: trade.pnl, unit, currency: unit === "currency" ? "USD" : null },
    captured_at: iso(closed),
    created_at: iso(closed + 30_000),
    posted_at: isPosted ? iso(closed + 50_000) : null,
    unposted_at: wasPosted && !isPosted ? iso(dice.between(closed, world.now)) : null,
    public_url: isPosted ? `https://velmora.app/c/${id}` : null,
    views: wasPosted ? Math.floor(dice.next() ** 6 * 5000) + dice.between(0, 40) : 0,
    sizes: {
      source: isKept ? dice.between(20e6, 260e6) : 0,
      thumbnail: isKept ? dice.between(30e3, 140e3) : 0,
      exports,
      public: isPosted ? exports : 0,
    },
    sync_state,
    retention_state: { deleted: "purged", deletion_pending: "pending_purge" }[sync_state] ?? "active",
    has_export: exports > 0,
    content_type: platform === "darwin" && dice.chance(0.3) ? "video/quicktime" : "video/mp4",
    platform,
    app_version,
  });
}
