/*
 * Damages copies of a recorded live screen in known ways and checks what exports and previews make
 * of them. The recording is made once and shared; each test works on its own files or segment
 * objects. Every picture carries its frame number, so the tests can tell exactly which source
 * frames were kept. An export leaves the lost stretches out, while a preview keeps the remaining
 * seconds in their places. Further tests cover noise inside a single picture, files that vanish
 * after a preview was made, and another layout of the same boxes.
 */
import { copyFile, mkdir, readFile, rm, truncate, writeFile } from "node:fs/promises";
import { beforeAll, expect, test } from "vitest";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import type { SegmentRef } from "#model/clip.ts";
import { lostTo, withoutLost } from "#model/editing/lostFootage.ts";
import { planOutputSeconds } from "#model/editing/outputTime.ts";
import type { SourceRange } from "../playing/pieces.ts";
import { played, TINY, testClip } from "../testing/testFootage.ts";
import { testRecording } from "../testing/testRecording.ts";
import {
  framesOf,
  type LiveSegment,
  recordLiveScreen,
  sourceSecondOf,
  TIMED,
} from "../testing/timedFootage.ts";

/** Damage costs the damaged seconds and nothing else, whatever it is and whoever reads the footage. */

const { at, service } = testRecording();
/**
 * A file thus covers 3 * 2 = 6 seconds, and the recording has five of them.
 */
const [SECONDS, FRAGMENT_SECONDS, PER_FILE] = [30, 2, 3];
let recorded: LiveSegment[];
beforeAll(async () => {
  recorded = await recordLiveScreen(at("live"), SECONDS, PER_FILE);
});

type Random = () => number;

/** Each spoils a file and answers which of its fragments are lost. */
const DAMAGES: Record<
  string,
  (segment: LiveSegment, random: Random) => Promise<(fragment: number) => boolean>
> = {
  missing: async ({ path }) => {
    await rm(path);
    return () => true;
  },
  "cut off": async ({ path, fragmentEnds }, random) => {
    const length = Math.floor(random() * fragmentEnds.at(-1)!);
    await truncate(path, length);
    // A fragment survives only if it ends within the kept bytes. With ends at 100, 200 and 300 and
    // a cut at 250, the third is lost.
    return (fragment) => fragmentEnds[fragment]! > length;
  },
  "swapped for noise": async (segment, random) =>
    overwrite(segment, random, () => Math.floor(random() * 256)),
  zeros: async (segment, random) => overwrite(segment, random, () => 0),
};

async function overwrite({ path, fragmentEnds }: LiveSegment, random: Random, byte: () => number) {
  const file = await readFile(path);
  // The damage starts in the first 80 percent of the file and covers at least a tenth of it,
  // clipped at the file's end.
  const from = Math.floor(random() * file.length * 0.8);
  const to = Math.min(file.length, from + Math.ceil(file.length * (0.1 + random())));
  for (let index = from; index < to; index++) file[index] = byte();
  await writeFile(path, file);
  // A fragment is lost as soon as one of its bytes lies in the overwritten range. The first has no
  // predecessor, so it counts from byte 0.
  return (fragment: number) => fragmentEnds[fragment]! > from && (fragmentEnds[fragment - 1] ?? 0) < to;
}

async function damage(
  folder: string,
  random: Random,
): Promise<{ segments: SegmentRef[]; lost: SourceRange[] }> {
  await mkdir(at(folder));
  const lost: SourceRange[] = [];
  const segments: SegmentRef[] = [];
  // The files are handled one after another, because all draws come from one generator and their
  // order makes a seed repeatable.
  for (const [index, segment] of recorded.entries()) {
    const copy = { ...segment, path: at(folder, `${index}.m4s`) };
    segments.push(copy);
    await copyFile(segment.path, copy.path);
    if (random() < 0.7) continue;
    const kinds = Object.values(DAMAGES);
    const isLost = await kinds[Math.floor(random() * kinds.length)]!(copy, random);
    for (let fragment = 0; fragment < PER_FILE; fragment++) {
      if (!isLost(fragment)) continue;
      // Fragment 2 of file 1 starts at (1 * 3 + 2) * 2 = 10 seconds.
      const start = (index * PER_FILE + fragment) * FRAGMENT_SECONDS;
      // Neighbouring losses become one range, also across files: 4 to 6 and 6 to 8 are kept as 4
      // to 8.
      if (lost.at(-1)?.end === start) lost.at(-1)!.end += FRAGMENT_SECONDS;
      else lost.push({ start, end: start + FRAGMENT_SECONDS });
    }
  }
  return { segments, lost };
}

const close = (ranges: readonly SourceRange[]) =>
  ranges.map(({ start, end }) => ({ start: expect.closeTo(start, 2), end: expect.closeTo(end, 2) }));

const secondsOf = (ranges: readonly SourceRange[]) =>
  ranges.reduce((sum, { start, end }) => sum + end - start, 0);

const SEEDS = Number(process.env.VELMORA_SEEDS ?? 4);

test.each(Array.from({ length: SEEDS }, (_, seed) => seed + 1))(
  "random damage, seed %i",
  async (seed) => {
    const random = seededRandom(seed);
    const { segments, lost } = await damage(`damaged-${seed}`, random);
    const plan = [played(0, 5.5), played(7.3, 16, 2), played(16, 23.7), played(24.5, 30, 4)];
    const clip = testClip(segments, plan, {}, TINY);
    const kept = withoutLost(plan, lost);

    const exporting = service().renderClip(clip, "clean", at(`${seed}.mp4`));
    // The plan shows 27.4 source seconds, so the limit is 4.11: losing two whole fragments of it
    // is still exported, losing three is refused. A refused export ends the test here.
    if (secondsOf(plan) - secondsOf(kept) > 0.15 * secondsOf(plan)) {
      await expect(exporting).rejects.toThrow("Refusing to export a clip cut from the wrong moments.");
      return;
    }
    const result = await exporting;
    expect(result.lostFootage).toEqual(close(lostTo(plan, lost)));
    const frames = await framesOf(result.outputPath);
    expect(Math.abs(frames.length - planOutputSeconds(kept) * TIMED.rate)).toBeLessThanOrEqual(1);
    const shown = frames.map((frame) => frame.numberIn());
    // The added millisecond keeps rounding errors from landing one frame early: 2.9999999 seconds
    // would otherwise give frame 89 instead of 90.
    const wanted = frames.map((_, index) =>
      Math.floor((sourceSecondOf(kept, index / TIMED.rate) + 0.001) * TIMED.rate),
    );
    expect(shown.map((number, index) => number - wanted[index]!)).toEqual(wanted.map(() => 0));

    // The editor's preview keeps every second in its place.
    const preview = await service().materializeClipPreview(clip, at(`preview-${seed}.mp4`));
    expect(preview.lostFootage).toEqual(close(lost));
    const pictures = await framesOf(preview.path, TIMED.rate);
    // Looks at the middle of each second. Losses begin and end on whole seconds, so no probe falls
    // on an edge.
    const intact = Array.from({ length: SECONDS }, (_, second) => second + 0.5).filter(
      (second) => !lost.some(({ start, end }) => second > start && second < end),
    );
    for (const second of intact) expect(pictures[second * TIMED.rate]?.numberIn()).toBe(second * TIMED.rate);
  },
  240_000,
);

test("noise inside a picture, which leaves its file in order, is found by the export's decoders", async () => {
  const segments = recorded.slice(0, 2).map((segment) => ({ ...segment }));
  const { path, fragmentEnds } = recorded[1]!;
  const file = await readFile(path);
  // The search starts behind the first fragment, so it finds the pictures of the second one.
  // Adding 4 skips the box type and lands on the first unit's length.
  let picture = file.indexOf("mdat", fragmentEnds[0]) + 4;
  // Each unit follows a length of 4 bytes, and the low five bits of its first byte are its type.
  // The loop steps from unit to unit up to the key frame.
  while ((file[picture + 4]! & 31) !== KEY_FRAME) picture += 4 + file.readUInt32BE(picture);
  const random = seededRandom(1);
  // The length, the type and the unit's first bytes stay as they are, so the file's structure
  // still reads correctly.
  for (let at = picture + 50; at < picture + 4 + file.readUInt32BE(picture); at++)
    file[at] = Math.floor(random() * 256);
  segments[1]!.path = at("noise.m4s");
  await writeFile(segments[1]!.path, file);

  const clip = testClip(segments, [played(1, 11)], {}, TINY);
  const { outputPath, lostFootage } = await service().renderClip(clip, "clean", at("noise.mp4"));
  // The second file starts at 6 seconds and its second fragment at 8. The noise sits in that
  // fragment's key frame, so everything up to 10 is lost.
  expect(lostFootage).toEqual(close([{ start: 8, end: 10 }]));
  expect((await framesOf(outputPath)).map((frame) => frame.numberIn())).toEqual([
    ...Array.from({ length: 210 }, (_, index) => 30 + index),
    ...Array.from({ length: 30 }, (_, index) => 300 + index),
  ]);
});

/** The type of an H.264 unit that begins a key frame. */
const KEY_FRAME = 5;

test("footage that is lost after the clip was opened is exported from its preview, even when all of it is lost", async () => {
  const segments = recorded.slice(0, 2).map((segment) => ({ ...segment }));
  const { path: rawPath } = await service().materializeClipPreview(testClip(segments, []), at("whole.mp4"));
  // The segments now name a file that was never written, which leaves the preview in rawPath as
  // the only source.
  for (const segment of segments) segment.path = at("gone.m4s");
  const clip = testClip(segments, [played(3, 5)], { rawPath }, TINY);
  const { outputPath, lostFootage } = await service().renderClip(clip, "clean", at("from-preview.mp4"));
  expect(lostFootage).toEqual([]);
  expect((await framesOf(outputPath)).map((frame) => frame.numberIn())).toEqual(
    Array.from({ length: 60 }, (_, index) => 90 + index),
  );
});

test("footage is intact however its writer laid it out", async () => {
  const segments = await Promise.all(
    recorded.slice(0, 2).map(async (segment, index) => {
      const path = at(`other-writer-${index}.m4s`);
      await writeFile(path, rewritten(await readFile(segment.path)));
      return { ...segment, path };
    }),
  );
  // Second 6, where the first file ends and the second begins, lies in the middle of this stretch.
  const clip = testClip(segments, [played(5, 7)], {}, TINY);
  const { outputPath, lostFootage } = await service().renderClip(clip, "clean", at("other-writer.mp4"));
  expect(lostFootage).toEqual([]);
  expect((await framesOf(outputPath)).map((frame) => frame.numberIn())).toEqual(
    Array.from({ length: 60 }, (_, index) => 150 + index),
  );
  expect(await service().materializeClipPreview(clip, at("other-preview.mp4"))).toMatchObject({
    lostFootage: [],
  });
});

/** The file as another program might write it: with free space at its start, and a size of 64 bits for the pictures. */
function rewritten(file: Buffer): Buffer {
  const free = Buffer.concat([Buffer.from([0, 0, 0, 16]), Buffer.from("free12345678")]);
  const boxes = [free];
  for (let at = 0; at < file.length; ) {
    const size = file.readUInt32BE(at);
    const box = Buffer.from(file.subarray(at, at + size));
    const type = box.toString("latin1", 4, 8);
    if (type === "mdat") {
      const header = Buffer.alloc(16);
      // A size of 1 says that the real size follows the type as 64 bits. The header grows from 8
      // to 16 bytes, hence size + 8.
      header.writeUInt32BE(1);
      header.write("mdat", 4);
      header.writeBigUInt64BE(BigInt(size + 8), 8);
      boxes.push(header, box.subarray(8));
    } else {
      // The pictures begin 8 bytes later behind their index.
      const run = box.indexOf("trun");
      // The offset of the picture data stands 12 bytes after the start of "trun": 4 for the type,
      // 4 for version and flags, 4 for the sample count. Only the longer header is added, not the
      // 16 free bytes, as those move the index and the pictures alike.
      if (type === "moof") box.writeInt32BE(box.readInt32BE(run + 12) + 8, run + 12);
      boxes.push(box);
    }
    at += size;
  }
  return Buffer.concat(boxes);
}
