import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { replay, tradingDay } from "#core/capture/controller/testing/tradingDay.ts";
import type { ClipRecord } from "#model/clip.ts";
import { silentLogger } from "../common/index.ts";
import { ClipStore, clipIdForSession } from "./index.ts";

interface Figure {
  value: number;
  unit: string;
  baseline: number;
}

const CLIPS = 10_000;
const MORNING = Date.UTC(2026, 0, 5, 14, 30);
const quiet = { logger: silentLogger };

/** 10,000 clips as capture makes them of half-minute trades, timelines and all, beside a bare parse of the same file. */
export const figures: Record<string, () => Promise<Figure>> = {
  "library-load": () =>
    withLibrary(async (path) => ({
      value: await fastest(() => new ClipStore(path, quiet).load()),
      unit: "ms",
      baseline: await fastest(() => parseBarely(path)),
    })),
};

async function withLibrary(measure: (path: string) => Promise<Figure>): Promise<Figure> {
  const folder = await mkdtemp(join(tmpdir(), "velmora-library-"));
  try {
    const path = join(folder, "velmora-state.json");
    const clipsRoot = join(folder, "Clips");
    const { clips: day } = await replay(tradingDay(MORNING), MORNING);
    const clips = Array.from({ length: CLIPS }, (_, index) =>
      inOwnFolder(day[index % day.length]!, index, clipsRoot),
    );
    await Promise.all(clips.map((clip) => mkdir(clip.vault!.directory, { recursive: true })));
    await writeFile(path, `${JSON.stringify({ schemaVersion: 4, clips }, null, 2)}\n`);
    return await measure(path);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

const parseBarely = async (path: string): Promise<unknown> => JSON.parse(await readFile(path, "utf8"));

function inOwnFolder(clip: ClipRecord, index: number, clipsRoot: string): ClipRecord {
  const id = clipIdForSession(`session-${index}`);
  const directory = join(clipsRoot, id);
  const moved = (path: string) => join(directory, "source", basename(path));
  const segments = clip.segments.map((segment) => ({
    ...segment,
    path: moved(segment.path),
    initializationPath: moved(segment.initializationPath),
  }));
  const fileCount = segments.length + 1;
  const vault = { directory, adoptedAt: clip.closedAt, fileCount, sourceBytes: 9e6, cameraCopied: false };
  return { ...clip, id, segments, vault };
}

async function fastest(action: () => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < 3; run += 1) times.push(await milliseconds(action));
  return Math.min(...times);
}

async function milliseconds(action: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await action();
  return performance.now() - start;
}
