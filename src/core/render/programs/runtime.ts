import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { basename, dirname, extname, join } from "node:path";
import { flushToDisk, moveFile } from "#core/common/index.ts";
import type { Shell } from "#desktop/shell.ts";
import { removeUnfinished, unfinishedName, WORKING_FOLDER_PREFIX } from "./leftovers.ts";
import type { MediaTools } from "./mediaTools.ts";

/** What every media operation works with. */
export interface RenderRuntime {
  tools: MediaTools;
  /** Holds each operation's working folder while it runs. */
  tempRoot: string;
  thumbnailRoot: string;
  /** Per font, once measured: how subtitles and drawn texts of one size differ. */
  letterScales: Map<string, Promise<number>>;
  /** Draws what ffmpeg cannot. */
  shell?: Pick<Shell, "createWindow">;
}

/** Runs the work in a folder of its own that is gone afterwards. */
export async function inWorkingFolder<T>(
  { tempRoot }: Pick<RenderRuntime, "tempRoot">,
  operation: "render" | "probe" | "thumbnail" | "preview" | "proxy",
  work: (folder: string) => Promise<T>,
): Promise<T> {
  await mkdir(tempRoot, { recursive: true });
  const folder = await mkdtemp(join(tempRoot, `${WORKING_FOLDER_PREFIX}${operation}-`));
  try {
    return await work(folder);
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

/** Fails only when nothing runs any more that could write into the working folder. */
export async function whenAllEnded<T extends readonly unknown[] | []>(work: T) {
  await Promise.allSettled(work);
  return Promise.all(work);
}

/**
 * Has a file written under a hidden name beside its destination and moves it there once it is complete, so that
 * no reader ever finds a part of it and a failure leaves what was there before.
 */
export async function placeWhenComplete<T>(
  destination: string,
  write: (staging: string) => Promise<T>,
): Promise<T> {
  const folder = dirname(destination);
  await mkdir(folder, { recursive: true });
  await removeUnfinished(folder);
  const extension = extname(destination);
  const staging = join(folder, unfinishedName(basename(destination, extension), extension));
  try {
    // Shows before hours of work whether the folder can be written to.
    await writeFile(staging, "");
    const result = await write(staging);
    await flushToDisk(staging);
    await moveFile(staging, destination);
    return result;
  } finally {
    await rm(staging, { force: true }).catch(() => {});
  }
}
