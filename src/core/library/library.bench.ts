import { mkdir, mkdtemp, open, readFile, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { replay, tradingDay } from "#core/capture/controller/testing/tradingDay.ts";
import type { ClipRecord } from "#model/clip.ts";
import { silentLogger } from "../common/index.ts";
import { ClipReconciler, ClipStore, clipIdForSession } from "./index.ts";

interface Figure {
  value: number;
  unit: string;
  baseline: number;
}

interface Library {
  path: string;
  clipsRoot: string;
  clips: ClipRecord[];
  text: string;
}

const CLIPS = 10_000;
const MORNING = Date.UTC(2026, 0, 5, 14, 30);
const quiet = { logger: silentLogger };

/** 10,000 clips as capture makes them of half-minute trades, timelines and all, beside a bare parse or a bare write of the same file. */
export const figures: Record<string, () => Promise<Figure>> = {
  "library-load": () =>
    withLibrary(async ({ path }) => ({
      value: await fastest(() => new ClipStore(path, quiet).load()),
      unit: "ms",
      baseline: await fastest(() => parseBarely(path)),
    })),

  "library-update": () =>
    withLibrary(async ({ path, clips, text }) => {
      const store = new ClipStore(path, quiet);
      await store.load();
      const value = await fastest((run) => store.upsertClip({ ...clips[run]!, symbol: "NQ1!" }));
      return { value, unit: "ms", baseline: await fastest(() => writeBarely(path, text)) };
    }),

  "library-reconcile-unchanged": () =>
    withLibrary(async ({ path, clipsRoot }) => {
      const store = new ClipStore(path, quiet);
      await store.load();
      const reconciler = new ClipReconciler(store, clipsRoot);
      await reconciler.run();
      const value = await fastest(() => reconciler.run());
      return { value, unit: "ms", baseline: await fastest(() => parseBarely(path)) };
    }),
};

async function withLibrary(measure: (library: Library) => Promise<Figure>): Promise<Figure> {
  const folder = await mkdtemp(join(tmpdir(), "velmora-library-"));
  try {
    const path = join(folder, "velmora-state.json");
    const clipsRoot = join(folder, "Clips");
    const { clips: day } = await replay(tradingDay(MORNING), MORNING);
    const clips = Array.from({ length: CLIPS }, (_, index) =>
      inOwnFolder(day[index % day.length]!, index, clipsRoot),
    );
    await Promise.all(clips.map((clip) => mkdir(clip.vault!.directory, { recursive: true })));
    const text = `${JSON.stringify({ schemaVersion: 4, clips }, null, 2)}\n`;
    await writeFile(path, text);
    return await measure({ path, clipsRoot, clips, text });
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

async function writeBarely(path: string, text: string): Promise<void> {
  const file = await open(`${path}.tmp`, "w");
  await file.writeFile(text);
  await file.sync();
  await file.close();
  await rename(`${path}.tmp`, path);
}

async function fastest(action: (run: number) => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < 3; run += 1) times.push(await milliseconds(() => action(run)));
  return Math.min(...times);
}

async function milliseconds(action: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await action();
  return performance.now() - start;
}
