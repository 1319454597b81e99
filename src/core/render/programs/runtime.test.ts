import { mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { placeWhenComplete } from "./runtime.ts";

test("a finished file takes the place of what killed runs had written in its folder, and of nothing else", async () => {
  const folder = await mkdtemp(join(tmpdir(), "velmora-staging-"));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const others = [`.NQ-${process.pid}-17.tmp.mp4`, ".ES-clean.tmp.mp4", "ES-4711-17.tmp.mp4"];
  for (const name of [".ES-4711-17.tmp.mp4", ".NQ-2-4711-17.tmp.mp4", ...others])
    await writeFile(join(folder, name), "part");
  await placeWhenComplete(join(folder, "ES.mp4"), (staging) => writeFile(staging, "whole"));
  expect((await readdir(folder)).sort()).toEqual([...others, "ES.mp4"].sort());
});

test("a folder that does not take the file is told before the work begins", async () => {
  const write = vi.fn();
  const unwritable = join(tmpdir(), `${"long".repeat(62)}.mp4`);
  await expect(placeWhenComplete(unwritable, write)).rejects.toThrow(
    `Velmora could not write to ${tmpdir()}: `,
  );
  expect(write).not.toHaveBeenCalled();
});
