import type { ChildProcess } from "node:child_process";
import { chmod, writeFile } from "node:fs/promises";
import { expect, test, vi } from "vitest";
import { usefulEncoders } from "../programs/encoderBudget.ts";
import { defaultSpawn, type ProcessSpawner } from "../programs/mediaProcess.ts";
import { played, TINY, testClip } from "../testing/testFootage.ts";
import { testRecording } from "../testing/testRecording.ts";

const { at, footage, service } = testRecording();

test.each([
  ["linux", usefulEncoders() + 1],
  ["win32", 1],
])(
  "on %s five exports share the computer, none holds up an editor, and deleted ones stop",
  async (platform, limit) => {
    vi.spyOn(console, "warn").mockImplementation(() => {});
    vi.spyOn(console, "info").mockImplementation(() => {});
    // Encoders wait for the test.
    const [ffmpegPath, go] = [at(`${platform}.sh`), at(`${platform}-go`)];
    const wait = `while [ ! -e '${go}' ]; do sleep 0.05; done`;
    await writeFile(ffmpegPath, `#!/bin/sh\ncase "$*" in *libx264*) ${wait};; esac\nexec ffmpeg "$@"\n`);
    await chmod(ffmpegPath, 0o755);
    const encoders = new Set<ChildProcess>();
    let mostAtOnce = 0;
    const spawn: ProcessSpawner = (command, args, options) => {
      const child = defaultSpawn(command, args, options);
      if (!args.includes("libx264")) return child;
      encoders.add(child);
      mostAtOnce = Math.max(mostAtOnce, encoders.size);
      return child.once("close", () => encoders.delete(child));
    };
    const renderer = service({ platform, ffmpegPath, spawn });
    const clips = Array.from({ length: 5 }, (_, index) =>
      testClip(footage, [played(index, index + 1)], {}, TINY),
    );
    const deletions = clips.map(() => new AbortController());
    const exports = clips.map((clip, index) =>
      renderer.renderClip(
        clip,
        "clean",
        at(`${platform}-${index}.mp4`),
        undefined,
        {},
        deletions[index]!.signal,
      ),
    );
    const outcome = Promise.allSettled(exports);
    const most = Math.min(exports.length, limit);
    await expect.poll(() => encoders.size, { timeout: 30_000 }).toBe(most);

    // All of them wait, and the clip opens.
    await renderer.materializeClipPreview(clips[0]!, at(platform, "preview.mp4"));
    expect(await renderer.createClipThumbnail(clips[0]!, at(platform, "still.jpg"))).toBeDefined();

    for (const index of [0, 4]) deletions[index]!.abort(new Error("deleted"));
    for (const index of [0, 4]) await expect(exports[index]).rejects.toThrow("deleted");
    await writeFile(go, "");
    const ends = (await outcome).map(({ status }) => status);
    expect(ends).toEqual(["rejected", "fulfilled", "fulfilled", "fulfilled", "rejected"]);
    expect(mostAtOnce).toBe(most);
    expect(encoders.size).toBe(0);
  },
  120_000,
);
