import { readFile, rename } from "node:fs/promises";
import { join } from "node:path";
import { isRecord } from "#model/isRecord.ts";
import { parseJson } from "../common/index.ts";
import { folderNameFor, SIDECAR_NAME } from "./clipFolder.ts";

/**
 * A record finds its media by the folder's name, so a clip folder that the user has renamed gets its name back. Answers
 * what the root holds then.
 */
export async function giveBackNames(
  clipsRoot: string,
  names: string[],
  claimed: ReadonlySet<string>,
): Promise<string[]> {
  const missing = new Set(claimed);
  for (const name of names) missing.delete(name);
  if (missing.size === 0) return names;
  const giveBack = async (name: string): Promise<string> => {
    const own = claimed.has(name) ? undefined : await ownName(join(clipsRoot, name));
    if (own === undefined || !missing.delete(own)) return name;
    return rename(join(clipsRoot, name), join(clipsRoot, own)).then(
      () => own,
      () => name,
    );
  };
  return Promise.all(names.map(giveBack));
}

/** As the folder's own description tells it. */
async function ownName(folder: string): Promise<string | undefined> {
  const sidecar = parseJson(await readFile(join(folder, SIDECAR_NAME)).catch(() => ""));
  const clip = isRecord(sidecar) && isRecord(sidecar.clip) ? sidecar.clip : {};
  return typeof clip.id === "string" ? folderNameFor(clip.id) : undefined;
}
