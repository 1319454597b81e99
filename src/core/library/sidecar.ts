import { join } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import { isRecord } from "#model/isRecord.ts";
import { parseJson, readFileOrNull, writeFileAtomic } from "../common/index.ts";
import { currentClipId } from "./clipIds.ts";
import { movedClip } from "./movedClip.ts";
import { normaliseClips } from "./store/storedClips.ts";

const CLIP_SIDECAR_VERSION = 1;
const READABLE_BY_ALL = 0o644;

/** The folder's own description of its clip ("clip.json"). It is read back when a clip and its folder have lost each other. */
interface ClipSidecar {
  schemaVersion: typeof CLIP_SIDECAR_VERSION;
  writtenAt: string;
  clip: ClipRecord;
}

export const sidecarPath = (folder: string): string => join(folder, "clip.json");

export async function writeSidecar(folder: string, clip: ClipRecord): Promise<void> {
  const sidecar: ClipSidecar = {
    schemaVersion: CLIP_SIDECAR_VERSION,
    writtenAt: new Date().toISOString(),
    clip,
  };
  await writeFileAtomic(sidecarPath(folder), `${JSON.stringify(sidecar, null, 2)}\n`, READABLE_BY_ALL);
}

/** The clip that the folder describes, with its paths where the folder lies now. */
export async function readSidecar(
  folder: string,
): Promise<{ clip: ClipRecord; writtenAt: number } | undefined> {
  const bytes = await readFileOrNull(sidecarPath(folder));
  const sidecar = bytes && parseJson(bytes);
  if (!isRecord(sidecar)) return undefined;
  const [clip] = normaliseClips([sidecar.clip]).clips;
  if (!clip?.vault) return undefined;
  const writtenAt = Date.parse(String(sidecar.writtenAt)) || 0;
  return { clip: { ...(await movedClip(clip, folder)), id: currentClipId(clip.id) }, writtenAt };
}
