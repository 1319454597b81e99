/*
 * Checks `placeWhenComplete` in real temporary folders: what it clears away, that it flushes the
 * content before the rename, and that it refuses an impossible name before the work.
 */
import { mkdtemp, open, readdir, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { markOfThisComputer } from "#core/common/index.ts";
import { placeWhenComplete } from "./runtime.ts";

// The real functions stay at work, but their calls can be watched or replaced.
vi.mock("node:fs/promises", { spy: true });

test("a finished file replaces what this computer's killed runs left unfinished in its folder, and nothing else", async () => {
  const folder = await mkdtemp(join(tmpdir(), "velmora-staging-"));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const ofAnotherComputer = ".ES-4711-17-computer-0123456789ab.tmp.mp4";
  // These stay: another computer's mark, the number of this running process, no numbers at all,
  // and no leading dot.
  const others = [
    ofAnotherComputer,
    `.NQ-${process.pid}-17.tmp.mp4`,
    ".ES-clean.tmp.mp4",
    "ES-4711-17.tmp.mp4",
  ];
  const left = [
    `.ES-4711-17-${markOfThisComputer()}.tmp.mp4`,
    ".ES-4711-17.tmp.mp4",
    ".NQ-2-4711-17.tmp.mp4",
  ];
  for (const name of [...left, ...others]) await writeFile(join(folder, name), "part");
  await placeWhenComplete(join(folder, "ES.mp4"), (staging) => writeFile(staging, "whole"));
  expect((await readdir(folder)).sort()).toEqual([...others, "ES.mp4"].sort());
});

test("a file takes its place once the disk itself holds it, since the power may fail", async () => {
  const folder = await mkdtemp(join(tmpdir(), "velmora-staging-"));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const fs = await vi.importActual<typeof import("node:fs/promises")>("node:fs/promises");
  const flush = vi.fn();
  vi.mocked(open).mockImplementationOnce(async (...how) => {
    const file = await fs.open(...how);
    return Object.assign(file, { sync: flush });
  });
  // Forgets the renames of earlier tests, as an older one would count as coming before the flush.
  vi.mocked(rename).mockClear();
  await placeWhenComplete(join(folder, "ES.mp4"), (staging) => writeFile(staging, "whole"));
  expect(flush).toHaveBeenCalledBefore(vi.mocked(rename));
});

test("a folder that does not take the file is found out before the work begins", async () => {
  const write = vi.fn();
  // 62 times 4 letters and ".mp4" make 252 characters, within the usual limit of 255. Only the
  // longer staging name exceeds it, so the empty first write fails.
  const unwritable = join(tmpdir(), `${"long".repeat(62)}.mp4`);
  await expect(placeWhenComplete(unwritable, write)).rejects.toThrow("ENAMETOOLONG");
  expect(write).not.toHaveBeenCalled();
});
