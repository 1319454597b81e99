/*
 * Starts a real ffmpeg that writes into a working folder, then checks that the cleanup kills it
 * and deletes the folder.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, readdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { removeOldWorkingFolders } from "./leftovers.ts";

test("an export that a killed run left behind ends, and its folder goes", async () => {
  const tempRoot = await mkdtemp(join(tmpdir(), "leftovers-"));
  onTestFinished(() => rm(tempRoot, { recursive: true, force: true }));
  const folder = join(tempRoot, "velmora-render-4711");
  await mkdir(folder);
  // `-re` holds ffmpeg to real time, so it would run for ten minutes unless killed.
  const slowly = ["-v", "error", "-nostdin", "-re", "-f", "lavfi", "-i", "color=s=16x16", "-t", "600"];
  // The output path puts the folder on the command line, where the cleanup looks for it.
  const program = spawn("ffmpeg", [...slowly, join(folder, "chunk-000.mp4")], { stdio: "ignore" });
  await once(program, "spawn");
  // Listens before the cleanup, or the exit could be missed.
  const ended = once(program, "exit");
  await removeOldWorkingFolders(tempRoot);
  expect(await ended).toEqual([null, "SIGKILL"]);
  expect(await readdir(tempRoot)).toEqual([]);
});
