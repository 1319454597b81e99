import type { ChildProcess } from "node:child_process";
import { chmod, writeFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { EncoderMemory } from "../programs/encoderMemory.ts";
import { defaultSpawn, type ProcessSpawner } from "../programs/mediaProcess.ts";
import { played, TINY, testClip } from "../testing/testFootage.ts";
import { testRecording } from "../testing/testRecording.ts";

const { at, footage, service } = testRecording();

test("five exports run side by side, none holds up an editor, and deleted ones stop", async () => {
  // Encoders wait until the test lets them go on.
  const [ffmpegPath, go] = [at("waiting.sh"), at("go")];
  const wait = `while [ ! -e '${go}' ]; do sleep 0.05; done`;
  await writeFile(ffmpegPath, `#!/bin/sh\ncase "$*" in *libx264*) ${wait};; esac\nexec ffmpeg "$@"\n`);
  await chmod(ffmpegPath, 0o755);
  const encoders = new Set<ChildProcess>();
  const spawn: ProcessSpawner = (command, args, options) => {
    const child = defaultSpawn(command, args, options);
    if (!args.includes("libx264")) return child;
    encoders.add(child);
    return child.once("close", () => encoders.delete(child));
  };
  const renderer = service({ ffmpegPath, spawn });
  const clips = footage
    .concat(footage[0]!)
    .map((_, index) => testClip(footage, [played(index, index + 1)], {}, TINY));
  const deletions = clips.map(() => new AbortController());
  const exports = clips.map((clip, index) =>
    renderer.renderClip(clip, "clean", at(`${index}.mp4`), undefined, {}, deletions[index]!.signal),
  );
  const outcome = Promise.allSettled(exports);
  await expect.poll(() => encoders.size).toBe(exports.length);

  // While all exports wait, a clip can still be opened.
  await renderer.materializeClipPreview(clips[0]!, at("preview.mp4"));
  expect(await renderer.createClipThumbnail(clips[0]!, at("still.jpg"))).toBeDefined();

  for (const index of [0, 4]) deletions[index]!.abort(new Error("deleted"));
  for (const index of [0, 4]) await expect(exports[index]).rejects.toThrow("deleted");
  await writeFile(go, "");
  const ends = (await outcome).map(({ status }) => status);
  expect(ends).toEqual(["rejected", "fulfilled", "fulfilled", "fulfilled", "rejected"]);
  expect(encoders.size).toBe(0);
});

test("as many jobs run as the memory holds, one that is larger than all of it alone, and in their order", async () => {
  const memory = new EncoderMemory(100);
  const running = new Map<number, () => void>();
  const jobs = [60, 40, 10, 500, 20].map((bytes, index) =>
    memory.run(bytes, () => new Promise<void>((end) => running.set(index, end))),
  );
  const seen: number[][] = [];
  while (seen.flat().length < jobs.length) {
    await expect.poll(() => running.size).toBeGreaterThan(0);
    seen.push([...running.keys()]);
    for (const [index, end] of running) {
      end();
      running.delete(index);
    }
  }
  await Promise.all(jobs);
  expect(seen).toEqual([[0, 1], [2], [3], [4]]);
});
