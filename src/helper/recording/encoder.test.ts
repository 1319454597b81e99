/*
 * Films pictures with a real ffmpeg, decodes the first frame to plain RGB and compares colours and
 * places with what was drawn. The last test puts a slow script in ffmpeg's place and watches which
 * pictures `write` accepts.
 */
import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "#core/library/testing/clips.ts";
import { FULL_SOURCE, type Rect, type Size } from "#model/geometry.ts";
import type { Picture } from "../picture.ts";
import { Encoder } from "./encoder.ts";

/** The red, green and blue of the video's first frame. */
async function filmed(picture: Picture, output: Size = picture, region: Rect = FULL_SOURCE): Promise<Buffer> {
  const video: Buffer[] = [];
  const encoder = new Encoder({
    ffmpegPath: "ffmpeg",
    input: picture,
    output,
    region,
    fps: 30,
    // The initialization and the fragments go into one list as they arrive; joined in that order
    // they are the video that ffmpeg plays below.
    onInitialization: (data) => video.push(data),
    onFragment: ({ data }) => video.push(data),
    onFailure: (reason) => expect.fail(reason),
  });
  for (const milliseconds of [0, 100]) encoder.write(picture, milliseconds);
  await encoder.end();
  // Naming the matrix keeps ffmpeg from choosing one itself, so a video encoded with another
  // matrix comes out in shifted colours.
  const toRgb = "scale=in_color_matrix=bt709:flags=accurate_rnd+full_chroma_int,format=rgb24";
  const play = ["-v", "error", "-i", "-", "-vf", toRgb, "-frames:v", "1", "-f", "rawvideo", "-"];
  return execFileSync("ffmpeg", play, { input: Buffer.concat(video) });
}

const GREEN = [37, 166, 154];

test("a picture keeps its colours in a player that takes video for BT.709", async () => {
  const pixels = Buffer.alloc(4 * 32 * 32, Buffer.from([...GREEN, 255]));
  const seen = await filmed({ width: 32, height: 32, pixels });
  expect(Math.max(...GREEN.map((part, index) => Math.abs(part - seen[index]!)))).toBeLessThanOrEqual(3);
});

// The last size is half of the window once it is fitted whole into 320 by 160: 480 by 160 shrinks
// to 320 by about 107, which leaves 160 by about 54 for the region.
test.each([
  ["narrower", { width: 160, height: 160 }, { width: 80, height: 80 }],
  ["wider", { width: 480, height: 160 }, { width: 160, height: 54 }],
  ["smaller", { width: 160, height: 80 }, { width: 160, height: 80 }],
])(
  "of a window that became %s, the region alone is seen where it was",
  async (_, size, { width, height }) => {
    const region = { x: 0.25, y: 0.25, width: 0.5, height: 0.5 };
    const isInside = (at: number, length: number) => at >= 0.25 * length && at < 0.75 * length;
    const pixels = Buffer.alloc(4 * size.width * size.height);
    for (let y = 0; y < size.height; y++)
      for (let x = 0; x < size.width; x++) {
        const isFramed = isInside(x, size.width) && isInside(y, size.height);
        // The two colours tell the region from its surroundings: its green part is 166 and its red
        // 37, on either side of the 100 that the checks below use.
        pixels.set(isFramed ? GREEN : [255, 0, 0], 4 * (y * size.width + x));
      }
    const seen = await filmed({ ...size, pixels }, { width: 320, height: 160 }, region);
    const at = (x: number, y: number) => seen.subarray(3 * (y * 320 + x)).subarray(0, 3);
    const filled = { across: 0, down: 0 };
    for (let x = 0; x < 320; x++) if (at(x, 80)[1]! > 100) filled.across++;
    for (let y = 0; y < 160; y++) if (at(160, y)[1]! > 100) filled.down++;
    // One decimal allows a deviation of less than 0.05, so a side of 80 may be off by 3 pixels.
    expect([filled.across / width, filled.down / height]).toEqual(
      [1, 1].map((one) => expect.closeTo(one, 1)),
    );
    for (let pixel = 0; pixel < seen.length; pixel += 3)
      expect(seen[pixel], "what lies beside the region").toBeLessThan(100);
  },
);

test("an encoder that is too slow gets every few pictures, not many at once and then none for long", async () => {
  const ffmpegPath = join(temporaryFolder(onTestFinished), "slow-ffmpeg");
  const pixels = Buffer.alloc(8_000_000);
  // After each whole picture of 8,000,000 bytes it stops reading for 40 milliseconds, while a new
  // one is offered about every 10. Bytes beyond a picture count towards the next.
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
    region: FULL_SOURCE,
    fps: 30,
    onInitialization: () => {},
    onFragment: () => {},
    onFailure: () => {},
  });
  let taken = "";
  // Ends early once nine bursts of one to three accepted pictures have each stood between
  // refusals.
  for (let index = 0; index < 3000 && !/( x{1,3} .*){9}/.test(taken); index++) {
    taken += encoder.write({ ...size, pixels }, 10 * index) ? "x" : " ";
    await pause(10);
  }
  await encoder.end();
  // The first unbroken run of accepted pictures is left out, as the encoder has not yet fallen
  // behind there.
  const onceItWasBehind = taken.replace(/^x+ +/, "");
  expect(onceItWasBehind, taken).toContain("x ");
  expect(onceItWasBehind, taken).not.toContain("xxxx");
});
