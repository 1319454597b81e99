import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "#core/library/testing/clips.ts";
import { Encoder } from "./encoder.ts";

test("a picture keeps its colours in a player that takes video for BT.709", async () => {
  const size = { width: 32, height: 32 };
  const green = [37, 166, 154];
  const video: Buffer[] = [];
  const encoder = new Encoder({
    ffmpegPath: "ffmpeg",
    input: size,
    output: size,
    fps: 30,
    onInitialization: (data) => video.push(data),
    onFragment: ({ data }) => video.push(data),
    onFailure: (reason) => expect.fail(reason),
  });
  const pixels = Buffer.alloc(4 * size.width * size.height, Buffer.from([...green, 255]));
  for (const milliseconds of [0, 100]) encoder.write({ ...size, pixels }, milliseconds);
  await encoder.end();

  const toRgb = "scale=in_color_matrix=bt709:flags=accurate_rnd+full_chroma_int,format=rgb24";
  const play = ["-v", "error", "-i", "-", "-vf", toRgb, "-f", "rawvideo", "-"];
  const seen = execFileSync("ffmpeg", play, { input: Buffer.concat(video) });
  expect(Math.max(...green.map((part, index) => Math.abs(part - seen[index]!)))).toBeLessThanOrEqual(3);
});

test("an encoder that is too slow gets every few pictures, not many at once and then none for long", async () => {
  const ffmpegPath = join(temporaryFolder(onTestFinished), "slow-ffmpeg");
  const pixels = Buffer.alloc(8_000_000);
  const program = `#!/usr/bin/env node
    let read = 0;
    process.stdin.on("data", ({ length }) => {
      read += length;
      if (read < ${pixels.length}) return;
      read -= ${pixels.length};
      process.stdin.pause();
      setTimeout(() => process.stdin.resume(), 40);
    });`;
  writeFileSync(ffmpegPath, program, { mode: 0o755 });
  const size = { width: 2000, height: 1000 };
  const encoder = new Encoder({
    ffmpegPath,
    input: size,
    output: size,
    fps: 30,
    onInitialization: () => {},
    onFragment: () => {},
    onFailure: () => {},
  });
  let taken = "";
  for (let index = 0; index < 3000 && !/( x{1,3} .*){9}/.test(taken); index++) {
    taken += encoder.write({ ...size, pixels }, 10 * index) ? "x" : " ";
    await pause(10);
  }
  await encoder.end();
  const onceItWasBehind = taken.replace(/^x+ +/, "");
  expect(onceItWasBehind, taken).toContain("x ");
  expect(onceItWasBehind, taken).not.toContain("xxxx");
});
