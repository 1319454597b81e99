import type { ClipRecord, PnlUnit, Side } from "#model/clip.ts";

/** Believable clips for working on the page without the core. The same number always gives the same clip. */

const MARKETS: { symbol: string; unit: PnlUnit; typicalPnl: number; sizes: number[] }[] = [
  { symbol: "ES1!", unit: "USD", typicalPnl: 420, sizes: [1, 2, 3] },
  { symbol: "NQ1!", unit: "USD", typicalPnl: 680, sizes: [1, 2] },
  { symbol: "MNQ1!", unit: "USD", typicalPnl: 95, sizes: [2, 4, 5, 10] },
  { symbol: "CL1!", unit: "USD", typicalPnl: 310, sizes: [1, 2] },
  { symbol: "GC1!", unit: "USD", typicalPnl: 540, sizes: [1] },
  { symbol: "AAPL", unit: "USD", typicalPnl: 150, sizes: [100, 200, 500] },
  { symbol: "TSLA", unit: "USD", typicalPnl: 260, sizes: [50, 100] },
  { symbol: "BTCUSDT", unit: "PERCENT", typicalPnl: 1.4, sizes: [0.25, 0.5, 1.5] },
  { symbol: "EURUSD", unit: "PIPS", typicalPnl: 12, sizes: [1, 2] },
];

const NEWEST = Date.parse("2026-12-24T15:42:10.000Z");
const BETWEEN_TRADES_MS = 47 * 60_000;

export const devClips = (count: number): ClipRecord[] =>
  Array.from({ length: count }, (_, index) => devClip(index));

export function devClip(index: number, changes: Partial<ClipRecord> = {}): ClipRecord {
  const random = randomFrom(index + 1);
  const market = MARKETS[Math.floor(random() * MARKETS.length)]!;
  const side: Side = random() < 0.58 ? "long" : "short";
  const won = random() < 0.56;
  const pnl = round2(market.typicalPnl * (0.15 + random() * 1.6) * (won ? 1 : -0.7));
  const heldSeconds = 20 + Math.floor(random() ** 2 * 900);
  const closedAt = NEWEST - index * BETWEEN_TRADES_MS - Math.floor(random() * 600_000);
  const id = `00000000-0000-4000-8000-${String(index).padStart(12, "0")}`;
  const folder = `/Movies/Velmora/Clips/${id}`;
  return {
    id,
    symbol: market.symbol,
    side,
    quantity: market.sizes[Math.floor(random() * market.sizes.length)]!,
    pnl,
    pnlUnit: market.unit,
    openedAt: new Date(closedAt - heldSeconds * 1000).toISOString(),
    closedAt: new Date(closedAt).toISOString(),
    durationSeconds: heldSeconds + 5,
    segments: [],
    hasGaps: false,
    rawPath: `${folder}/recording.mp4`,
    exportPath: `${folder}/exports/clean.mp4`,
    thumbnailPath: `${folder}/still-${index}-${won ? "up" : "down"}.jpg`,
    template: "clean",
    markers: [],
    status: "ready",
    ...changes,
  };
}

const round2 = (value: number) => Math.round(value * 100) / 100;

/** Random numbers that a seed repeats, by the Mulberry32 generator. */
function randomFrom(seed: number): () => number {
  let state = seed * 0x9e3779b9;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}
