import { readdir, realpath, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import { exists, isFilledFile, isInside, isLink, isNodeError, markOfClip } from "../common/index.ts";
import { resolvesInside } from "./clipFiles.ts";

const VIDEO = /\.(mp4|m4s|m4v|mov|webm|mkv)$/i;
const FILES = {
  rawPath: VIDEO,
  webcamPath: VIDEO,
  exportPath: VIDEO,
  thumbnailPath: /\.(jpe?g|png|webp)$/i,
  manifestPath: /\.json$/i,
};

/**
 * What a folder says of its clip counts only inside that folder, since anybody may have written it. So a path is kept if
 * it leads to a plain file there, or is the one that the library itself has stored for the clip. Any other file counts as
 * missing. A clip of this library may still lack its part of a recording in `cameras`, which is deleted unless a clip names
 * it.
 */
export async function withOwnFiles(
  clip: ClipRecord,
  folder: string,
  { stored, cameras = [] }: { stored?: ClipRecord | undefined; cameras?: readonly string[] } = {},
): Promise<ClipRecord> {
  const root = await realpath(folder);
  const plainFiles = new Map<string, Promise<ReadonlySet<string>>>();
  const isOwn = async (path: string) => {
    const place = dirname(path);
    const files = plainFiles.get(place) ?? plainFilesIn(root, place);
    plainFiles.set(place, files);
    return (await files).has(basename(path)) || leadsToFileIn(root, path);
  };
  const own = { ...clip };
  for (const [name, kind] of Object.entries(FILES) as [keyof typeof FILES, RegExp][]) {
    const path = clip[name];
    if (path && path !== stored?.[name] && !(kind.test(path) && (await isOwn(path)))) own[name] = undefined;
  }
  // Stills lie in a folder that all clips share.
  if (!own.thumbnailPath && clip.thumbnailPath && (await isStillOf(clip.id, clip.thumbnailPath)))
    own.thumbnailPath = clip.thumbnailPath;
  // The folder may name a still that only another computer has.
  if (stored?.thumbnailPath && !(await isFilledFile(own.thumbnailPath)))
    own.thumbnailPath = stored.thumbnailPath;
  for (const folder of cameras)
    if (!own.webcamPath && clip.webcamPath && (await leadsToCamera(folder, clip.webcamPath)))
      own.webcamPath = clip.webcamPath;
  const { outputPath } = clip.lastExport ?? {};
  const isExportOwn =
    !outputPath || outputPath === stored?.lastExport?.outputPath || (await isOwn(outputPath));
  if (own.exportPath !== clip.exportPath || !isExportOwn) {
    own.lastExport = undefined;
    if (clip.status === "ready") own.status = "raw";
  }
  const known = new Set(
    stored?.segments.flatMap(({ path, initializationPath }) => [path, initializationPath]),
  );
  const isKept = async (path: string) => known.has(path) || (VIDEO.test(path) && isOwn(path));
  const kept = await Promise.all(
    clip.segments.map(async (each) => (await isKept(each.path)) && isKept(each.initializationPath)),
  );
  own.segments = clip.segments.filter((_, index) => kept[index]);
  return kept.includes(false) ? { ...own, hasGaps: true } : own;
}

const isStillOf = (clipId: string, path: string): Promise<boolean> =>
  realPlace(path).then(
    (place) => place.endsWith(`-${markOfClip(clipId)}.jpg`),
    () => false,
  );

const leadsToCamera = async (cameras: string, path: string): Promise<boolean> =>
  VIDEO.test(path) && leadsToFileIn(await realPlace(cameras), path);

/** One look for hundreds of fragments. */
async function plainFilesIn(root: string, folder: string): Promise<ReadonlySet<string>> {
  const place = await realpath(folder).catch(() => "/");
  if (!isInside(place, root)) return new Set();
  const entries = await readdir(place, { withFileTypes: true }).catch(() => []);
  return new Set(entries.filter((entry) => entry.isFile()).map(({ name }) => name));
}

/** A file that is missing may still come, as while the folder is being copied. */
async function leadsToFileIn(root: string, path: string): Promise<boolean> {
  const place = await realPlace(path).catch(() => "/");
  const file = await stat(place).catch(() => undefined);
  return isInside(place, root) && file?.isFile() !== false;
}

/** Where the path leads, links followed, also when nothing lies there. */
async function realPlace(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    // What a link leads to may come later, too.
    if (!isNodeError(error, "ENOENT") || (await isLink(path))) throw error;
    return join(await realPlace(dirname(path)), basename(path));
  }
}

/**
 * Whether a link leads a file of the clip's folder to another place. It may have come after the folder was judged, as
 * when somebody's files were copied into it.
 */
export const leavesFolder = async ({ vault }: Pick<ClipRecord, "vault">, path: string): Promise<boolean> =>
  vault !== undefined &&
  isInside(path, vault.directory) &&
  (await exists(path)) &&
  !(await resolvesInside(path, await realpath(vault.directory)));

/** The file to which such a link leads in the place of one of the clip's recordings, if there is any. */
export async function foreignRecordingOf(clip: ClipRecord): Promise<string | undefined> {
  const { vault, rawPath, webcamPath, segments } = clip;
  if (!vault) return undefined;
  const fragments = segments.flatMap(({ path, initializationPath }) => [path, initializationPath]);
  const files = [...new Set([rawPath, webcamPath, ...fragments])].filter(
    (path) => path !== undefined && isInside(path, vault.directory),
  ) as string[];
  const folders = [...new Set(files.map(dirname))];
  const isForeign = await Promise.all([
    ...folders.map((path) => leavesFolder(clip, path)),
    ...files.map(async (path) => (await isLink(path)) && leavesFolder(clip, path)),
  ]);
  return [...folders, ...files].find((_, index) => isForeign[index]);
}

/** To be asked before anything of the clip is read, joined, shown or sent. */
export async function assertOwnRecordings(clip: ClipRecord): Promise<void> {
  const path = await foreignRecordingOf(clip);
  if (path)
    throw new Error(
      `${path} is a link to another place, and Velmora reads nothing outside the clip's folder. Remove the link and try again.`,
    );
}

/**
 * Answers a folder inside a clip's own. Fails where a link lies in its place: through one, nothing is written, moved or
 * deleted.
 */
export async function ownFolder(folder: string): Promise<string> {
  if (await isLink(folder))
    throw new Error(
      `${folder} is a link to another place, and Velmora changes nothing outside the clip's folder. Remove the link and try again.`,
    );
  return folder;
}
