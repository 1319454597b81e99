import { join } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import { clipIdForSession } from "../clipIds.ts";

/**
 * The clips of somebody who trades all day, twelve trades a day: as long as such trades are, which is a few minutes as a
 * rule and hours at times, and with all that capture, exports and the editor note on them.
 */

const MEDIAN_SECONDS = 360;
const SIGMA = 1.26;
const [SHORTEST_SECONDS, LONGEST_SECONDS] = [20, 4 * 3600];
const SECONDS_BETWEEN_READINGS = 1.3;
const FRAGMENT_SECONDS = 10;
const TRADES_A_DAY = 12;
const DAY_MS = 86_400_000;
const EDITED = 10;

export const TRADES_A_YEAR = 3000;
const MARKETS = ["ES1!", "NQ1!", "CL1!", "GC1!", "MNQ1!"];

/** The newest has the number 0. */
export function likelyClip(index: number, clipsRoot: string, newest = Date.now()): ClipRecord {
  const id = clipIdForSession(`likely-${index}`);
  const chance = (n: number) => Number.parseInt(id.replaceAll("-", "").slice(n, n + 7), 16) / 16 ** 7;
  const normal = Math.sqrt(-2 * Math.log(chance(0) || 0.5)) * Math.cos(2 * Math.PI * chance(16));
  const heldSeconds = Math.min(
    LONGEST_SECONDS,
    Math.max(SHORTEST_SECONDS, Math.round(MEDIAN_SECONDS * Math.exp(SIGMA * normal))),
  );
  const durationSeconds = heldSeconds + 20;
  const day = Math.floor(index / TRADES_A_DAY);
  const closedAt = newest - day * DAY_MS - (index % TRADES_A_DAY) * 1_800_000;
  const openedAt = closedAt - heldSeconds * 1000;
  const directory = join(clipsRoot, id);
  const startedAt = openedAt / 1000 - 15;
  const symbol = MARKETS[index % MARKETS.length]!;
  const time = (offsetSeconds: number) => new Date(closedAt + offsetSeconds * 1000).toISOString();

  const segments = Array.from({ length: Math.ceil(durationSeconds / FRAGMENT_SECONDS) }, (_, part) => ({
    path: join(directory, "source", `session-${openedAt}-1-${part}-${openedAt}.m4s`),
    initializationPath: join(directory, "source", `session-${openedAt}-init.mp4`),
    startedAt: startedAt + part * FRAGMENT_SECONDS,
    endedAt: startedAt + (part + 1) * FRAGMENT_SECONDS,
    durationSeconds: FRAGMENT_SECONDS,
  }));
  const pnlTimeline = Array.from({ length: Math.ceil(heldSeconds / SECONDS_BETWEEN_READINGS) }, (_, n) => ({
    atSeconds: Math.round((15 + n * SECONDS_BETWEEN_READINGS) * 1000) / 1000,
    pnl: Math.round(Math.sin(n / 40 + index) * 400 + Math.sin(n * 7.3) * 30) * 12.5,
    unit: "USD" as const,
  }));
  const cuts = Math.min(24, 6 + Math.floor(heldSeconds / 120));
  const plan = {
    sourceDurationSeconds: durationSeconds,
    estimatedDurationSeconds: 60,
    segments: Array.from({ length: cuts }, (_, part) => ({
      start: (part * durationSeconds) / cuts,
      end: ((part + 1) * durationSeconds) / cuts,
      speed: part % 2 ? 1 : 8,
      kind: part % 2 ? ("entry" as const) : ("context" as const),
    })),
  };
  const outputPath = join(directory, "exports", `${symbol}-clean-1080p.mp4`);
  return {
    id,
    symbol,
    side: index % 3 ? "long" : "short",
    quantity: 1 + (index % 4),
    pnl: pnlTimeline.at(-1)!.pnl,
    pnlUnit: "USD",
    openedAt: new Date(openedAt).toISOString(),
    closedAt: new Date(closedAt).toISOString(),
    detectedEntryPrice: 5003.25,
    durationSeconds,
    segments,
    hasGaps: false,
    pnlTimeline,
    levelTimeline: [{ atSeconds: 15, takeProfit: { value: 800, unit: "USD" } }],
    takeProfit: { value: 800, unit: "USD" },
    region: { x: 0, y: 0.05, width: 1, height: 0.9 },
    recordedSize: { width: 1920, height: 1080 },
    vault: {
      directory,
      adoptedAt: time(8),
      fileCount: segments.length + 1,
      sourceBytes: durationSeconds * 900_000,
      cameraCopied: false,
    },
    manifestPath: `/Users/trader/Movies/Velmora/CaptureCache/manifests/session-${openedAt}.json`,
    thumbnailPath: `/Users/trader/Pictures/Velmora/Thumbnails/${id}.jpg`,
    exportPath: outputPath,
    lastExport: {
      settings: { resolution: 1080, quality: "balanced", frameRate: "source" },
      resolution: {
        requested: 1080,
        applied: 1080,
        width: 1920,
        height: 1080,
        sourceWidth: 1920,
        sourceHeight: 1080,
        upscaled: false,
      },
      frameRate: 60,
      quality: "balanced",
      outputPath,
      layoutId: null,
      fileBytes: 31_415_926,
      encodeSeconds: 21.5,
      madeFrom: { symbol, look: "5f3a" },
      completedAt: time(40),
      segments: plan.segments,
      pipeline: "chunked",
    },
    template: "clean",
    markers: (["entry", "add", "partial", "exit"] as const).map((type, n) => ({
      id: `marker-event-${openedAt}-${n}`,
      type,
      offsetSeconds: 15 + (heldSeconds * n) / 3,
      label: `${symbol} · ${type} · Long`,
    })),
    autoEdit: plan,
    detection: { source: "tradingview-position-label", confidence: 0.97, evidence: ["Read on the chart."] },
    verified: { durationSeconds: 60, width: 1920, height: 1080, codec: "h264", frameCount: 3600 },
    status: "ready",
    ...(index % EDITED === 0 && {
      userEdit: { ...plan, overlays: [], elements: [], tracks: [], updatedAt: time(30) },
    }),
  };
}
