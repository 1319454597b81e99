import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { isNodeError, type Lane } from "#core/common/index.ts";
import { clipIdForSession } from "#core/library/index.ts";
import type { SegmentRef } from "#model/clip.ts";
import { finiteNumber, type JsonRecord, recordValue, stringValue } from "../trades/fieldChecks.ts";
import {
  footageMissingFrom,
  footageSpan,
  mediaDurationSeconds,
  parseSegmentRefs,
} from "../trades/footage.ts";
import type { Parts } from "./parts.ts";

const GROWTH_SECONDS = 0.001;

/**
 * Finds footage that never reached the library: the helper leaves one manifest per trade in the capture cache. They
 * are only read; one that cannot be used now is looked at again next time.
 */
export class InterruptedRecordings {
  constructor(
    private readonly parts: Parts<"library" | "clips">,
    private readonly adoption: Lane,
  ) {}

  /** The number of clips that grew. A manifest that fails stops none behind it; the first failure is thrown last. */
  async recover(manifestFolder: string): Promise<number> {
    const failures: unknown[] = [];
    let recovered = 0;
    for (const name of await manifestNames(manifestFolder)) {
      try {
        const path = join(manifestFolder, name);
        if (await this.adoption.run(() => this.recoverOne(path))) recovered += 1;
      } catch (error) {
        failures.push(error);
      }
    }
    if (failures.length > 0) throw failures[0];
    return recovered;
  }

  private async recoverOne(manifestPath: string): Promise<boolean> {
    const { library, clips } = this.parts;
    const manifest = await readManifest(manifestPath);
    const sessionId = stringValue(manifest?.sessionId);
    if (!manifest || !sessionId) return false;
    const clipId = clipIdForSession(sessionId);
    const footage = parseSegmentRefs(manifest.segments);
    const owned = library.getClip(clipId)?.segments ?? [];
    if (library.isClipDeleted(clipId) || footageMissingFrom(owned, footage).length === 0) return false;
    if (!(await isMediaIntact(manifest, footage))) return false;

    const exitOccurredAt = finiteNumber(manifest.exitOccurredAt) ?? footageSpan(footage).endedAt;
    await clips.attach({ ...manifest, sessionId, manifestPath, exitOccurredAt }, { isOrphan: true });
    const kept = library.getClip(clipId)?.segments ?? [];
    return mediaDurationSeconds(kept) > mediaDurationSeconds(owned) + GROWTH_SECONDS;
  }
}

async function manifestNames(folder: string): Promise<string[]> {
  try {
    return (await readdir(folder)).filter((name) => name.endsWith(".json")).sort();
  } catch (error) {
    if (isNodeError(error, "ENOENT")) return [];
    throw error;
  }
}

async function readManifest(path: string): Promise<JsonRecord | undefined> {
  try {
    return recordValue(JSON.parse(await readFile(path, "utf8")));
  } catch {
    return undefined;
  }
}

/** The cache reuses file names: only exact sizes prove that the files still hold this trade. */
async function isMediaIntact(manifest: JsonRecord, footage: SegmentRef[]): Promise<boolean> {
  const expected = new Map<unknown, number>();
  for (const entry of Array.isArray(manifest.segments) ? manifest.segments : []) {
    const byteCount = finiteNumber(recordValue(entry)?.byteCount);
    if (byteCount) expected.set(recordValue(entry)?.path, byteCount);
  }
  for (const { path, initializationPath } of footage)
    if ((await fileSize(path)) !== expected.get(path) || !(await fileSize(initializationPath))) return false;
  return true;
}

/** Of a regular file; NaN, which equals nothing, for anything else. */
async function fileSize(path: string): Promise<number> {
  const file = await stat(path).catch(() => undefined);
  return file?.isFile() ? file.size : Number.NaN;
}
