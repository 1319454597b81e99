import { execFileSync } from "node:child_process";
import { expect, test } from "vitest";
import { Encoder } from "./encoder.ts";

test("a picture keeps its colours in a player that takes video for BT.709", async () => {
  const size = { width: 32, height: 32 };
  const green = [37, 166, 154];
  const video: Buffer[] = [];
  const encoder = new Encoder({
    ...{ ffmpegPath: "ffmpeg", input: size, output: size, fps: 30 },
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
