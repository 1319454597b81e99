import { readdirSync } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { UNFINISHED_MANIFEST } from "#contract/helperProtocol.ts";
import { isNodeError, parseJson } from "#core/common/index.ts";
import { finiteNumber, type JsonRecord, recordValue } from "../trades/fieldChecks.ts";
import { type Delivery, mergeSegmentRefs, readManifest, shownInBoth } from "../trades/footage.ts";

/** A helper that still writes changes its manifests every second. */
const WRITING_PAUSE_MS = 3000;
const WRITING_PATIENCE_MS = 15_000;

/**
 * Waits for the helper of an application that was killed: it lives on for a moment, in which it finishes what it was
 * writing. Footage that is taken before lacks the end of its trade.
 */
export async function lastHelperToFinish(folder: string, manifests: string[]): Promise<void> {
  const startedAt = Date.now();
  const isWriting = async (name: string) => {
    const file =
      name.includes(UNFINISHED_MANIFEST) && (await stat(join(folder, name)).catch(() => undefined));
    return file && Math.abs(Date.now() - file.mtimeMs) < WRITING_PAUSE_MS;
  };
  while (Date.now() - startedAt < WRITING_PATIENCE_MS) {
    if (!(await Promise.all(manifests.map(isWriting))).includes(true)) return;
    await pause(200);
  }
}

export interface FoundFootage {
  /** Footage that never reached the library, as one delivery for each trade. */
  wanted: Delivery[];
  /** The ids of the other trades that have manifests. Those whose files may only be out of reach for now are left out. */
  others: string[];
}

/**
 * Looks through the capture cache, where each helper leaves one manifest per trade. They are only read; one that cannot
 * be used now is looked at again next time.
 */
export async function findFootage(
  folder: string,
  manifests: string[],
  isWanted: (delivery: Delivery) => boolean,
): Promise<FoundFootage> {
  const wanted = new Map<string, Delivery>();
  const others = new Set<string>();
  const inDoubt = new Set<string>();
  for await (const { manifest, delivery } of readManifests(folder, manifests)) {
    const { sessionId } = delivery;
    others.add(sessionId);
    if (!isWanted(delivery)) continue;
    if (!(await isMediaIntact(manifest, delivery))) {
      // The helper writes two unfinished manifests in turn, and the files have outgrown the older one.
      if (!delivery.manifestPath?.includes(UNFINISHED_MANIFEST)) inDoubt.add(sessionId);
      continue;
    }
    const other = wanted.get(sessionId);
    wanted.set(sessionId, other ? together(other, delivery) : delivery);
  }
  return {
    wanted: [...wanted.values()],
    others: [...others].filter((id) => !wanted.has(id) && !inDoubt.has(id)),
  };
}

/** The manifests that can be read and name a trade. */
export async function* readManifests(
  folder: string,
  names: string[],
): AsyncGenerator<{ manifest: JsonRecord; delivery: Delivery & { manifestPath: string } }> {
  for (const name of names) {
    const manifestPath = join(folder, name);
    const stored = recordValue(parseJson(await readFile(manifestPath).catch(() => ""))) ?? {};
    const manifest = inCache(stored, dirname(folder));
    const delivery = { ...readManifest(manifest), manifestPath, isOrphan: true };
    if (delivery.sessionId) yield { manifest, delivery };
  }
}

/** The footage lies in the cache, wherever that has moved since the manifest was written. */
function inCache(manifest: JsonRecord, cache: string): JsonRecord {
  if (!Array.isArray(manifest.segments)) return manifest;
  const here = (path: unknown) => (typeof path === "string" ? join(cache, basename(path)) : path);
  const segments = manifest.segments.map((entry) => {
    const segment = recordValue(entry);
    const { path, initializationPath } = segment ?? {};
    return { ...segment, path: here(path), initializationPath: here(initializationPath) };
  });
  return { ...manifest, segments };
}

/** Joins two parts of one trade. Its exit is taken from the later part, as no earlier helper can know it. */
function together(one: Delivery, other: Delivery): Delivery {
  const segments = mergeSegmentRefs(one.segments, other.segments);
  const last = segments.at(-1) === one.segments.at(-1) ? one : other;
  const region = shownInBoth(one.region, other.region);
  const mayShowPanel = one.mayShowPanel || other.mayShowPanel;
  const windowSizes = [...(one.windowSizes ?? []), ...(other.windowSizes ?? [])];
  return { ...last, segments, region, mayShowPanel, windowSizes, hasGaps: one.hasGaps || other.hasGaps };
}

export function manifestNames(folder: string): string[] {
  try {
    return readdirSync(folder)
      .filter((name) => name.endsWith(".json"))
      .sort();
  } catch (error) {
    if (isNodeError(error, "ENOENT")) return [];
    throw error;
  }
}

/** The cache reuses file names: only exact sizes prove that the files still hold this trade. */
async function isMediaIntact(manifest: JsonRecord, { segments }: Delivery): Promise<boolean> {
  const expected = new Map<unknown, number>();
  for (const entry of Array.isArray(manifest.segments) ? manifest.segments : []) {
    const byteCount = finiteNumber(recordValue(entry)?.byteCount);
    if (byteCount) expected.set(recordValue(entry)?.path, byteCount);
  }
  for (const { path, initializationPath } of segments)
    if ((await fileSize(path)) !== expected.get(path) || !(await fileSize(initializationPath))) return false;
  return true;
}

/** The file's size. NaN when it is no regular file: that equals no size in a manifest. */
async function fileSize(path: string): Promise<number> {
  const file = await stat(path).catch(() => undefined);
  return file?.isFile() ? file.size : Number.NaN;
}
