import { mkdir, mkdtemp, open, readFile, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import { createEditPlan } from "#model/defaultEditPlan.ts";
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
const quiet = { logger: silentLogger };

/** A library of 10,000 clips without P&L timelines, beside a bare parse or a bare write of the same file. */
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
    const clips = Array.from({ length: CLIPS }, (_, index) => recordedClip(index, clipsRoot));
    await Promise.all(clips.map((clip) => mkdir(clip.vault!.directory, { recursive: true })));
    const text = `${JSON.stringify({ schemaVersion: 4, clips }, null, 2)}\n`;
    await writeFile(path, text);
    return await measure({ path, clipsRoot, clips, text });
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

const parseBarely = async (path: string): Promise<unknown> => JSON.parse(await readFile(path, "utf8"));

/** A trade of three quarters of a minute, as capture leaves it. */
function recordedClip(index: number, clipsRoot: string): ClipRecord {
  const sessionId = `session-${1_700_000_000_000 + index * 60_000}-1`;
  const id = clipIdForSession(sessionId);
  const directory = join(clipsRoot, id);
  const openedAt = 1_700_000_000 + index * 60;
  const { markers, ...autoEdit } = createEditPlan({
    tradeDurationSeconds: 30,
    preRollSeconds: 0,
    postRollSeconds: 5,
    events: [],
  });
  return {
    id,
    symbol: "ES1!",
    side: index % 2 ? "long" : "short",
    quantity: 2,
    pnl: 125.5,
    pnlUnit: "USD",
    openedAt: new Date(openedAt * 1000).toISOString(),
    closedAt: new Date((openedAt + 30) * 1000).toISOString(),
    durationSeconds: 35,
    segments: Array.from({ length: 3 }, (_, part) => ({
      path: join(directory, "source", `segment-${part}.m4s`),
      initializationPath: join(directory, "source", "init.mp4"),
      startedAt: openedAt + part * 12,
      endedAt: openedAt + part * 12 + 12,
      durationSeconds: 12,
    })),
    hasGaps: false,
    vault: {
      directory,
      adoptedAt: new Date(openedAt * 1000).toISOString(),
      fileCount: 4,
      sourceBytes: 9e6,
      cameraCopied: false,
    },
    template: "clean",
    markers: [],
    autoEdit,
    status: "raw",
  };
}

async function writeBarely(path: string, text: string): Promise<void> {
  const file = await open(`${path}.tmp`, "w");
  await file.writeFile(text);
  await file.sync();
  await file.close();
  await rename(`${path}.tmp`, path);
}

async function fastest(action: (run: number) => Promise<unknown>, runs = 7): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < runs; run += 1) times.push(await milliseconds(() => action(run)));
  return Math.min(...times);
}

async function milliseconds(action: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await action();
  return performance.now() - start;
}
