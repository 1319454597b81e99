import { lstat, open, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
import { isRecord } from "#model/isRecord.ts";
import {
  isOfOtherComputer,
  markOfThisComputer,
  markOfWriter,
  parseJson,
  writeFileAtomic,
} from "../common/index.ts";
import { cameraFolderBeside, earlierFoldersBeside, folderNameFor } from "./clipFolder.ts";
import { currentClipId } from "./clipIds.ts";
import { movedClip } from "./movedClip.ts";
import { withOwnFiles } from "./ownFiles.ts";
import { readStoredClip } from "./store/storedClips.ts";

const CLIP_SIDECAR_VERSION = 1;
const READABLE_BY_ALL = 0o644;
const BEGINNING_BYTES = 200;

/** The folder's own description of its clip ("clip.json"). It is read back when a clip and its folder have lost each other. */
interface ClipSidecar {
  schemaVersion: typeof CLIP_SIDECAR_VERSION;
  writtenAt: string;
  /** The one that wrote it, where computers share the folder; absent where none is named. */
  computer?: string;
  clip: ClipRecord;
}

export const sidecarPath = (folder: string): string => join(folder, "clip.json");

export async function writeSidecar(folder: string, clip: ClipRecord): Promise<void> {
  const sidecar: ClipSidecar = {
    schemaVersion: CLIP_SIDECAR_VERSION,
    writtenAt: new Date().toISOString(),
    computer: markOfWriter(),
    clip,
  };
  await writeFileAtomic(sidecarPath(folder), `${JSON.stringify(sidecar, null, 2)}\n`, READABLE_BY_ALL);
}

interface SidecarOrigin {
  writtenAt: number;
  computer?: string | undefined;
}

/** Reads from the description's first bytes when it was written, and by whom. Without a time that is at infinity. */
export async function sidecarOrigin(folder: string): Promise<SidecarOrigin> {
  const file = await open(sidecarPath(folder)).catch(() => undefined);
  const beginning = await file?.read(Buffer.alloc(BEGINNING_BYTES)).catch(() => undefined);
  await file?.close();
  const text = beginning?.buffer.toString() ?? "";
  const [, writtenAt = ""] = /"writtenAt":\s*"([^"]+)"/.exec(text) ?? [];
  const [, computer] = /"computer":\s*"([^"]+)"/.exec(text) ?? [];
  return { writtenAt: Date.parse(writtenAt) || Number.POSITIVE_INFINITY, computer };
}

/** Whether another computer has written this description of the clip, and the library has not read it yet. */
export const isNewsFor = ({ vault }: ListedClip, { writtenAt, computer }: SidecarOrigin): boolean =>
  isOfOtherComputer(computer) && writtenAt !== vault?.lastHeard;

export interface FoundClip extends SidecarOrigin {
  clip: ClipRecord;
  /** What the library itself knows of it. */
  known?: ClipRecord | undefined;
  /** Another computer wrote it, and may be recording, merging or exporting the clip at this moment. */
  isOfOther: boolean;
}

/**
 * The clip that the folder describes, with its paths where the folder lies now; nothing where it describes none. Fails
 * when the description cannot be read. `onceHere` names the folders that the library has known, even if it was lost since.
 */
export async function readSidecar(
  folder: string,
  storedClip: (id: string) => ClipRecord | undefined = () => undefined,
  onceHere: ReadonlySet<string> = new Set(),
): Promise<FoundClip | undefined> {
  const path = sidecarPath(folder);
  const places = await Promise.all([folder, path].map((place) => lstat(place).catch(() => undefined)));
  if (!places[1]) return undefined;
  if (!places[0]?.isDirectory() || !places[1].isFile()) throw new Error(`${path} lies behind a link.`);
  const sidecar = parseJson(await readFile(path));
  const described = isRecord(sidecar) ? readStoredClip(sidecar.clip) : undefined;
  if (!isRecord(sidecar) || !described?.vault) throw new Error(`${path} describes no clip.`);
  const id = currentClipId(described.id);
  const known = storedClip(id);
  const computer = sidecar.computer ? String(sidecar.computer) : undefined;
  const isOfOther = isOfOtherComputer(computer);
  const writtenAt = Date.parse(String(sidecar.writtenAt)) || 0;
  if (isOfOther) described.vault.lastHeard = writtenAt;
  // Another computer does not know which clips were recorded here.
  const witness = computer === markOfThisComputer() ? described : known?.cloudSource ? undefined : known;
  const isFound = witness ? witness.isFound : true;
  const found = { ...(await movedClip(described, folder)), id, isFound, cloudSource: undefined };
  const clipsRoot = dirname(folder);
  const cameras = onceHere.has(folderNameFor(id))
    ? [cameraFolderBeside(clipsRoot), earlierFoldersBeside(clipsRoot).camera]
    : [];
  return {
    clip: await withOwnFiles(found, folder, { stored: known && (await movedClip(known, folder)), cameras }),
    known,
    writtenAt,
    computer,
    isOfOther,
  };
}
