/*
 * Checks which of two records wins when the saved library is older than a clip's own folder. The
 * test fills a library, copies its state, changes one clip a day later and puts the copy back. The
 * services built on it must then know the change, which only the folder still tells.
 */
import { cpSync, mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  ClipChanges,
  ClipStore,
  ClipVault,
  defaultClipsRoot,
  defaultStatePath,
} from "#core/library/index.ts";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import { buildServices } from "./start.ts";
import { standInShell } from "./testing/standInShell.ts";

/** The window of a library with more clips opens before all are read. */
const CLIPS = 600;

test("a large library that a backup has replaced knows what its clips' folders tell before its window opens", async () => {
  for (const level of ["info", "warn", "error"] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
  // Only the date is faked, so real timers go on and waiting still works.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse("2028-01-01") });
  onTestFinished(() => void vi.useRealTimers());
  const home = temporaryFolder(onTestFinished);
  const clipsRoot = defaultClipsRoot(join(home, "videos"));
  const settings = join(home, "userData");
  const backup = join(home, "backup");
  const clipIn = (n: number) => {
    const id = `clip-${n}`;
    const directory = join(clipsRoot, id);
    mkdirSync(directory, { recursive: true });
    const vault = { directory, adoptedAt: "2027-01-01", fileCount: 1, sourceBytes: 1, cameraCopied: false };
    // The clips close a minute apart, which makes "clip-0" the oldest of all.
    return rawClip({ id, closedAt: new Date(Date.UTC(2027, 0, 1) + n * 60_000).toISOString(), vault });
  };

  const store = new ClipStore(defaultStatePath(settings));
  const vault = new ClipVault(clipsRoot, { libraryTime: () => store.writtenAt });
  const clips = new ClipChanges(store, vault);
  await Promise.all(Array.from({ length: CLIPS }, (_, n) => store.upsertClip(clipIn(n))));
  // This copy still has the old symbol of "clip-0"; the change follows with the clock a day ahead.
  cpSync(settings, backup, { recursive: true });
  vi.setSystemTime(Date.parse("2028-01-02"));
  await clips.apply("clip-0", () => ({ symbol: "NQ" }));
  rmSync(settings, { recursive: true });
  cpSync(backup, settings, { recursive: true });

  const services = (await buildServices(
    standInShell((name) => join(home, name)),
    "development",
    undefined,
    {},
  ))!;
  onTestFinished(() => services.account?.dispose());
  // Asked as soon as `buildServices` returns, with no further waiting.
  expect(services.store.getClip("clip-0")?.symbol).toBe("NQ");
});
