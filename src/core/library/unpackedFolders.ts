import { lstat, mkdir, readdir, rmdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { exists, moveFile } from "../common/index.ts";
import { sidecarPath } from "./sidecar.ts";

const AT_ONCE = 16;

/**
 * A clip's folder that was packed and unpacked again often lies inside another one, whose place it takes here. The same goes
 * for all of them, as when the Clips folder, or the one around it, was packed on another computer.
 */
export async function liftUnpackedFolders(clipsRoot: string): Promise<void> {
  const [around, own] = [dirname(clipsRoot), basename(clipsRoot)];
  for (const packed of [join(clipsRoot, own), join(around, basename(around), own)])
    await liftAll(packed, clipsRoot).catch(() => {});
  const names = await foldersIn(clipsRoot);
  const liftOne = (name: string) => lift(join(clipsRoot, name)).catch(() => {});
  for (let first = 0; first < names.length; first += AT_ONCE)
    await Promise.all(names.slice(first, first + AT_ONCE).map(liftOne));
}

async function liftAll(packed: string, clipsRoot: string): Promise<void> {
  for (const name of await foldersIn(packed)) {
    const [from, to] = [join(packed, name), join(clipsRoot, name)];
    if (!(await describesClip(from)) || (await exists(to))) continue;
    await mkdir(clipsRoot, { recursive: true });
    await moveFile(from, to);
  }
}

async function lift(folder: string): Promise<void> {
  if (await describesClip(folder)) return;
  const [inner, ...others] = await foldersIn(folder);
  // Several are somebody's own order.
  if (!inner || others.length > 0 || !(await describesClip(join(folder, inner)))) return;
  const wrapping = `${folder}.unpacked`;
  await moveFile(folder, wrapping);
  await moveFile(join(wrapping, inner), folder);
  // It stays if anything else was packed.
  await rmdir(wrapping);
}

/** Without links, and without what a Mac packs beside a folder. */
const foldersIn = async (folder: string): Promise<string[]> =>
  (await readdir(folder, { withFileTypes: true }).catch(() => [])).flatMap((entry) =>
    entry.isDirectory() && entry.name !== "__MACOSX" ? entry.name : [],
  );

const describesClip = (folder: string): Promise<boolean> =>
  lstat(sidecarPath(folder)).then(
    () => true,
    () => false,
  );
