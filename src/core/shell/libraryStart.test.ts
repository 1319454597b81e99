import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { ClipStore, defaultLayoutPath, defaultStatePath } from "#core/library/index.ts";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import type { Shell } from "#desktop/shell.ts";
import { exportSearch, openLayouts, openLibrary } from "./libraryStart.ts";

test("a start without its library or layouts tells the user where they are", async () => {
  for (const level of ["error", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  const folder = temporaryFolder(onTestFinished);
  const shell = { folder: () => folder } as unknown as Shell;
  expect(await (await openLibrary(shell)).notice).toBeUndefined();

  for (const [path, open] of [
    [defaultStatePath(folder), openLibrary],
    [defaultLayoutPath(folder), openLayouts],
  ] as const) {
    writeFileSync(path, "damaged");
    const notice = await (await open(shell)).notice;
    expect(notice?.level).toBe("error");
    const [, preserved] = /The file was preserved at (.*);/.exec(notice!.message)!;
    expect(readFileSync(preserved!, "utf8")).toBe("damaged");
  }
});

test("a damaged record among the oldest of many clips is told, too", async () => {
  for (const level of ["error", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  const folder = temporaryFolder(onTestFinished);
  const shell = { folder: () => folder } as unknown as Shell;
  const clips = join(folder, "velmora-clips.jsonl");
  const written = new ClipStore(defaultStatePath(folder));
  const clip = (n: number) => rawClip({ id: `clip-${n}`, closedAt: new Date(n * 1000).toISOString() });
  await Promise.all(Array.from({ length: 600 }, (_, n) => written.upsertClip(clip(n))));
  writeFileSync(clips, readFileSync(clips, "utf8").replace('"id":"clip-7"', '"id":7'));

  const { store, notice } = await openLibrary(shell);
  store.readRest();
  expect((await notice)?.message).toContain("could not read 1 stored clip record(s)");
});

test("however often the window comes forward, a deleted export costs one new still", async () => {
  const folder = temporaryFolder(onTestFinished);
  let clip = rawClip({ id: "clip", status: "ready", exportPath: join(folder, "deleted.mp4") });
  const createClipThumbnail = vi.fn(async () => "still");
  const look = exportSearch(
    { listClips: (isWanted) => [clip].filter(isWanted!), getClip: () => clip },
    { apply: async (_, change) => (clip = { ...clip, ...change(clip) }) },
    { createClipThumbnail },
  );
  await Promise.all([look(), look(), look()]);
  expect(clip).toMatchObject({ status: "raw", thumbnailPath: "still" });
  expect(createClipThumbnail).toHaveBeenCalledOnce();
});
