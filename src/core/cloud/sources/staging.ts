import { chmod, lstat, mkdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";

const ENDINGS = { screen: "screen.mp4", poster: "poster.jpg" };
const OWNER_ONLY = 0o700;

/** Files made for an upload. They show the trader's screen, and lie in a temporary folder that other users share. */
export class Staging {
  constructor(private readonly directory: string) {}

  /** Where to write such a file. The folder is first made sure to be this user's alone. */
  async pathFor(clipId: string, kind: keyof typeof ENDINGS): Promise<string> {
    await claimFolder(dirname(this.directory));
    await claimFolder(this.directory);
    return this.nameOf(clipId, ENDINGS[kind]);
  }

  async discard(clipId: string): Promise<void> {
    await Promise.allSettled(Object.values(ENDINGS).map((ending) => rm(this.nameOf(clipId, ending))));
  }

  private nameOf(clipId: string, ending: string): string {
    return join(this.directory, `${encodeURIComponent(clipId)}-${ending}`);
  }
}

async function claimFolder(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: OWNER_ONLY });
  const found = await lstat(folder);
  // Windows has no owner here, and keeps a temporary folder per user.
  if (!found.isDirectory() || found.uid !== (process.getuid?.() ?? found.uid))
    throw new Error(`The folder ${folder} is not this user's own.`);
  await chmod(folder, OWNER_ONLY);
}
