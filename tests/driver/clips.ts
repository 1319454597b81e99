import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { silentLogger } from "#core/common/index.ts";
import { ClipStore } from "#core/library/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { EditSegment } from "#model/editing/editSegments.ts";

export const ffmpeg = (...args: string[]): Buffer =>
  execFileSync("ffmpeg", ["-v", "error", "-y", ...args], { timeout: 120_000, maxBuffer: 1 << 28 });

/** One fact about each stream or picture of a recording. */
export const probe = (path: string, ...facts: string[]): string[] =>
  execFileSync("ffprobe", ["-v", "error", ...facts, "-of", "csv=p=0", path], {
    encoding: "utf8",
  })
    .trim()
    .split("\n");

export const streamsOf = (path: string): string[] => probe(path, "-show_entries", "stream=codec_type").sort();

export const clipFolder = (home: string, id: string): string => join(home, "Videos/Velmora/Clips", id);

/** The record of a clip whose recording is "preview.mp4" in its folder, which this makes. */
export function editableClip(
  home: string,
  symbol: string,
  durationSeconds: number,
  segments: EditSegment[],
  fields: Partial<ClipRecord> = {},
): ClipRecord {
  const id = crypto.randomUUID();
  const directory = clipFolder(home, id);
  mkdirSync(directory, { recursive: true });
  return {
    id,
    symbol,
    side: "long",
    quantity: 1,
    pnl: 12.5,
    pnlUnit: "USD",
    openedAt: "2026-01-02T10:00:05.000Z",
    closedAt: "2026-01-02T10:00:35.000Z",
    durationSeconds,
    segments: [],
    hasGaps: false,
    rawPath: join(directory, "preview.mp4"),
    vault: {
      directory,
      adoptedAt: "2026-01-02T10:01:00.000Z",
      fileCount: 1,
      sourceBytes: 1,
      cameraCopied: false,
    },
    template: "clean",
    markers: [
      { id: "in", type: "entry", offsetSeconds: durationSeconds / 8, label: "Entry" },
      { id: "out", type: "exit", offsetSeconds: (durationSeconds / 8) * 7, label: "Exit" },
    ],
    autoEdit: { sourceDurationSeconds: durationSeconds, estimatedDurationSeconds: 1, segments },
    status: "raw",
    ...fields,
  };
}

/** What the next start will find. */
export async function clipsOnDisk(home: string): Promise<ClipRecord[]> {
  const store = new ClipStore(join(home, "user-data/velmora-state.json"), { logger: silentLogger });
  await store.load();
  return store.getClips();
}

/** As schema 4 has it. */
export function writeLibrary(home: string, clips: ClipRecord[]): void {
  mkdirSync(join(home, "user-data"), { recursive: true });
  writeFileSync(join(home, "user-data/velmora-state.json"), JSON.stringify({ schemaVersion: 4, clips }));
}

/** As if they had been recorded since the application was closed. */
export async function addToLibrary(home: string, clips: ClipRecord[]): Promise<void> {
  const store = new ClipStore(join(home, "user-data/velmora-state.json"));
  await store.load();
  for (const clip of clips) await store.upsertClip(clip);
  await store.flush();
}
