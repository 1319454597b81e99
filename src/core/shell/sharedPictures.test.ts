import { existsSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import { ffmpeg } from "#core/render/testing/testFootage.ts";
import { removeOldStills } from "./libraryStart.ts";
import { buildServices } from "./start.ts";
import { standInShell } from "./testing/standInShell.ts";

test("of two computers that share the user's pictures, each deletes only its own stills", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => void vi.unstubAllEnvs());
  const home = temporaryFolder(onTestFinished);
  const rawPath = join(home, "video.mp4");
  await ffmpeg("-f", "lavfi", "-i", "color=green:s=64x36:d=1", rawPath);
  const stills: string[] = [];
  for (const computer of ["desk", "laptop"]) {
    vi.stubEnv("VELMORA_HOME", join(home, computer));
    const shell = standInShell((name) => join(home, ...(name === "pictures" ? [] : [computer]), name));
    const { store, renderer, account } = (await buildServices(shell, "development", undefined, {}))!;
    onTestFinished(() => account?.dispose());
    for (const id of [`${computer}'s own`, `deleted by ${computer}`]) {
      const clip = rawClip({ id, rawPath, durationSeconds: 1 });
      const thumbnailPath = (await renderer.createClipThumbnail(clip))!;
      utimesSync(thumbnailPath, 1, 1);
      stills.push(thumbnailPath);
      if (!id.startsWith("deleted")) await store.upsertClip({ ...clip, thumbnailPath });
    }
    await removeOldStills(store, renderer);
  }
  expect(stills.map((path) => existsSync(path))).toEqual([true, false, true, false]);
});
