import { rename } from "node:fs/promises";
import { join } from "node:path";
import { folderNameFor, nameBeforeTrash } from "./clipFolder.ts";
import { readSidecar } from "./sidecar.ts";

/**
 * A record finds its media by the folder's name, so a clip folder that the user has renamed gets its name back. Answers
 * what the root holds then. A library that has lost its records misses every folder.
 */
export async function giveBackNames(
  clipsRoot: string,
  names: string[],
  claimed: ReadonlySet<string>,
  missesAll = false,
): Promise<string[]> {
  const taken = new Set(names);
  const isMissed = (name: string) => !taken.has(name) && (missesAll || claimed.has(name));
  if (!missesAll && ![...claimed].some(isMissed)) return names;
  const giveBack = async (name: string): Promise<string> => {
    const clip = claimed.has(name) ? undefined : await readSidecar(join(clipsRoot, name)).catch(() => {});
    const own = clip && clip !== "unreadable" ? folderNameFor(clip.id) : name;
    if (!isMissed(own)) return name;
    taken.add(own);
    return rename(join(clipsRoot, name), join(clipsRoot, own)).then(
      () => own,
      () => name,
    );
  };
  return Promise.all(names.map(giveBack));
}

/** As `giveBackNames`, for folders of deleted clips that were put back from the trash. */
export const giveBackDeleted = (clipsRoot: string, names: string[], deleted: ReadonlySet<string>) =>
  Promise.all(
    names.map((name) => {
      const own = nameBeforeTrash(name);
      if (own === name || !deleted.has(own) || names.includes(own)) return name;
      return rename(join(clipsRoot, name), join(clipsRoot, own)).then(
        () => own,
        () => name,
      );
    }),
  );
