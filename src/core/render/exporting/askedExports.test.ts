/*
 * Checks the order in which waiting exports reach the encoder. A shell script in ffmpeg's place
 * holds back every libx264 run until a file named "go" exists, so the line can fill behind the
 * first one. The wrapped spawner notes each encoder's output path as it is started.
 */
import { chmod, writeFile } from "node:fs/promises";
import { expect, test, vi } from "vitest";
import { defaultSpawn, type ProcessSpawner } from "../programs/mediaProcess.ts";
import { played, TINY, testClip } from "../testing/testFootage.ts";
import { testRecording } from "../testing/testRecording.ts";

// So little that one video is encoded at a time.
vi.mock("node:os", async (original) => ({ ...(await original<object>()), totalmem: () => 1 }));

const { at, footage, service } = testRecording();

test("a video that the trader asks for is made before those that wait to be made by themselves", async () => {
  // The first encoder waits until the others are in line.
  const [ffmpegPath, go] = [at("waiting.sh"), at("go")];
  const wait = `while [ ! -e '${go}' ]; do sleep 0.05; done`;
  await writeFile(ffmpegPath, `#!/bin/sh\ncase "$*" in *libx264*) ${wait};; esac\nexec ffmpeg "$@"\n`);
  await chmod(ffmpegPath, 0o755);
  const encoded: string[] = [];
  let stills = 0;
  const spawn: ProcessSpawner = (command, args, options) => {
    if (args.includes("libx264")) encoded.push(args.at(-1)!);
    if (args.at(-1)!.endsWith(".jpg")) stills++;
    return defaultSpawn(command, args, options);
  };
  const renderer = service({ ffmpegPath, spawn });
  const make = (name: string, awaitsExport?: true) => {
    const clip = testClip(footage, [played(0, 1)], { awaitsExport }, TINY);
    return renderer.renderClip(clip, "clean", at(name), undefined, {}, new AbortController().signal);
  };
  const unasked = ["one.mp4", "two.mp4", "three.mp4"].map((name) => make(name, true));
  // The stills show how far the clips have come: three before the asked one is requested, four
  // before the encoders are let go.
  await expect.poll(() => stills).toBe(3);
  const asked = make("asked.mp4");
  await expect.poll(() => stills).toBe(4);
  await writeFile(go, "");
  await Promise.all([...unasked, asked]);
  // Position 0 belongs to an encoder that was already running, so 1 is the earliest place the
  // asked video can get.
  expect(encoded.findIndex((path) => path.includes("asked"))).toBe(1);
});
