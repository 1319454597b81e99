import { chmod, writeFile } from "node:fs/promises";
import { beforeAll, expect, test, vi } from "vitest";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import type { SegmentRef, StoredElement, TextOverlay } from "#model/clip.ts";
import type { EditSegment } from "#model/editing/editSegments.ts";
import { FASTEST_HEARD_SPEED, planOutputSeconds, segmentOutputSeconds } from "#model/editing/outputTime.ts";
import { defaultSpawn, type ProcessSpawner } from "../programs/mediaProcess.ts";
import { played, TINY, testClip } from "../testing/testFootage.ts";
import { testRecording } from "../testing/testRecording.ts";
import {
  type Box,
  CHART_GREEN,
  colorDistance,
  fractionsOf,
  frameInForce,
  framesOf,
  type Rgb,
  recordTimedCamera,
  recordTimedScreen,
  type Stills,
  sourceSecondOf,
  TIMED,
  TONE,
  toneOf,
} from "../testing/timedFootage.ts";

/** Whatever the edit, the footage and the system: every frame is the right one, with its sound and in its colours. */

const { at, service } = testRecording();
const SECONDS = 120;
const CAMERA_SECONDS = 124;
const STILLS: Record<"constant" | "variable", Stills> = {
  constant: [],
  variable: [
    [10, 30],
    [41, 42.5],
    [43, 47],
    [70, 95],
    [110, 116],
  ],
};
const CAMERA_STILLS: Stills = [[50, 58]];
const screens: Record<string, SegmentRef[]> = {};

/** An ffmpeg that lists the Mac's encoder and fails for the arguments that match. */
async function macFfmpeg(name: string, failsFor: string): Promise<void> {
  const listing = '*-encoders*) echo " V....D h264_videotoolbox"; exit 0';
  await writeFile(
    at(name),
    `#!/bin/sh\ncase "$*" in ${listing};; ${failsFor}) exit 1;; esac\nexec ffmpeg "$@"\n`,
  );
  await chmod(at(name), 0o755);
}

beforeAll(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.spyOn(console, "info").mockImplementation(() => {});
  await Promise.all([
    ...Object.entries(STILLS).map(async ([rate, stills]) => {
      screens[rate] = await recordTimedScreen(at(rate), SECONDS, stills);
    }),
    recordTimedCamera(at("camera.webm"), CAMERA_SECONDS, CAMERA_STILLS),
    macFfmpeg("mac.sh", "never"),
    macFfmpeg("failing-mac.sh", "*chunk-001.mp4"),
  ]);
});

const ROADS = {
  Linux: { platform: "linux" },
  macOS: { platform: "darwin", ffmpegPath: at("mac.sh") },
  Windows: { platform: "win32" },
  fallback: { platform: "darwin", ffmpegPath: at("failing-mac.sh") },
};

/** Compressed as usual, a patch of a few pixels would not keep the colour that the test measures. */
const hardlyCompressing: ProcessSpawner = (command, args, options) =>
  defaultSpawn(
    command,
    args.map((arg, index) => (args[index - 1] === "-crf" ? "6" : arg)),
    options,
  );

const SPEEDS = [0.25, 0.5, 1, 1, 1, 1.5, 2, 3, 4, 8, 12, 30, 100];

/** Segments with and without cuts between them, and a last one at 1x in which the sound can be told exactly. */
function randomEdit(count: number, random: () => number): EditSegment[] {
  const edges = Array.from({ length: count }, () => random() * (SECONDS - 3)).sort((a, b) => a - b);
  return edges.map((start, index) => {
    const next = edges[index + 1];
    if (next === undefined) return played(start, start + 2);
    const speed = SPEEDS[Math.floor(random() * SPEEDS.length)]!;
    const end = random() < 0.5 ? next : start + (next - start) * random();
    return played(start, Math.min(end, start + speed * Math.min(3, 70 / count)), speed);
  });
}

const CAMERA: Box = { x: 0, y: 28, width: 96, height: 48 };
const REGION: Box = { x: 96, y: 28, width: 96, height: 48 };
const BORDER = 8;
const COLORS: Rgb[] = [
  [255, 69, 58],
  [50, 215, 75],
  [16, 32, 58],
  [255, 0, 0],
  [0, 255, 0],
  [255, 255, 0],
];
const css = (color: Rgb) => `rgb(${color.join()})`;

const cases = [
  ["Linux", "variable", 300],
  ["Linux", "constant", 12],
  ["macOS", "variable", 40],
  ["macOS", "constant", 1],
  ["Windows", "constant", 300],
  ["Windows", "variable", 7],
  ["fallback", "variable", 120],
] as const;
const SEEDS = Number(process.env.VELMORA_SEEDS ?? cases.length);
const seeded = Array.from(
  { length: SEEDS },
  (_, seed) => [...cases[seed % cases.length]!, seed + 1] as const,
);

test.each(seeded)(
  "%s, %s rate, %i segments, seed %i",
  async (road, rate, count, seed) => {
    const random = seededRandom(seed);
    const pick = <T>(choices: readonly T[]) => choices[Math.floor(random() * choices.length)]!;
    const plan = randomEdit(count, random);
    const range = () => ({ startSeconds: random() * 30, endSeconds: 60 + random() * 60 });
    const frameRate = pick([60, "source", "source"] as const);
    const offset = pick([-3.21, 0, 1.37]);
    const [borderColor, boxColor] = [pick(COLORS), pick(COLORS)];
    const webcam = {
      ...range(),
      endSeconds: SECONDS,
      placement: { frame: fractionsOf(CAMERA), cornerRadius: 0 },
    };
    const region: StoredElement = {
      id: "region",
      trackId: "overlay-1",
      kind: "region",
      ...range(),
      source: { x: 0, y: 0, width: 1, height: 0.25 },
      frame: fractionsOf(REGION),
      style: { cornerRadius: 0, shadow: false, borderColor: css(borderColor), borderWidth: 0 },
    };
    const frameOnly: StoredElement = {
      ...region,
      frame: fractionsOf({ x: 160, y: 80, width: 32, height: 16 }),
      style: { ...region.style, borderWidth: BORDER / TIMED.height },
    };
    // Letters in the colour of their box make a plain patch of it.
    const caption: TextOverlay = {
      id: "caption",
      text: pick(["HHHH", "{elapsed}"]),
      position: "center",
      x: 0.25,
      y: 0.915,
      fontSize: 0.12,
      ...range(),
      color: css(boxColor),
      backgroundColor: css(boxColor),
    };
    const camera = { webcamPath: at("camera.webm"), webcamHasAudio: true, webcamOffsetSeconds: offset };
    const edit = { ...TINY, webcam, overlays: [caption], elements: [region, frameOnly] };
    const clip = testClip(screens[rate]!, plan, camera, edit);

    const settings = { frameRate };
    const result = await service({ ...ROADS[road], spawn: hardlyCompressing }).renderClip(
      clip,
      "clean",
      at(`${seed}.mp4`),
      undefined,
      settings,
    );
    expect(result.pipeline).toBe(road === "Linux" || road === "macOS" ? "chunked" : "legacy");
    if (road === "fallback")
      expect(result.warnings).toEqual([expect.stringContaining("fast export path failed")]);

    const frames = await framesOf(result.outputPath);
    const perSecond = frameRate === "source" ? TIMED.rate : frameRate;
    expect(frames.length).toBe(Math.ceil(planOutputSeconds(plan) * perSecond - 1e-6));
    expect(result.verified.durationSeconds).toBeCloseTo(frames.length / perSecond, 1);
    const faults: string[] = [];
    for (const [index, frame] of frames.entries()) {
      const second = sourceSecondOf(plan, index / perSecond);
      const during = ({ startSeconds, endSeconds }: ReturnType<typeof range>) =>
        second >= startSeconds && second < endSeconds;
      const check = (what: string, right: boolean, seen: unknown) =>
        right || faults.push(`frame ${index}, second ${second.toFixed(4)}: ${what} is ${seen}`);
      const number = (what: string, box: Box | undefined, ...wanted: number[]) =>
        check(`${what}, not ${wanted},`, wanted.includes(frame.numberIn(box)), frame.numberIn(box));
      const color = (what: string, x: number, y: number, wanted: Rgb) =>
        check(
          `${what}, not ${wanted},`,
          colorDistance(frame.colorAt(x, y), wanted) <= 3,
          frame.colorAt(x, y),
        );

      // Containers round time stamps: the screen's finely, the camera's to milliseconds.
      const chart = [-0.0001, 0.0001].map((off) => frameInForce(second + off, STILLS[rate]));
      number("the chart", undefined, ...chart);
      number("the region", REGION, ...(during(region) ? chart : [0]));
      const filmed = during(webcam) && second >= offset;
      const filmedFrames = [-0.001, 0.001].map((off) => frameInForce(second - offset + off, CAMERA_STILLS));
      number("the camera", CAMERA, ...(filmed ? filmedFrames : [0]));
      color("the chart", 120, 88, CHART_GREEN);
      color("the camera", 48, 60, CHART_GREEN);
      color("the border", 184, 88, during(region) ? borderColor : CHART_GREEN);
      color("the caption", 48, 88, during(caption) ? boxColor : CHART_GREEN);
    }

    const toneAt = await toneOf(result.outputPath);
    let outputStart = 0;
    for (const segment of plan) {
      const length = segmentOutputSeconds(segment);
      const middle = outputStart + length / 2;
      outputStart += length;
      const second = (segment.start + segment.end) / 2;
      const [wanted, edge] = [(second - offset) % TONE.period, Math.max(webcam.startSeconds, offset)];
      const margin = 0.1 * Math.max(1, segment.speed);
      const clear = length > 0.3 && Math.abs(second - edge) > margin;
      if (!clear || wanted < margin || wanted > TONE.period - margin) continue;
      const heard = toneAt(middle);
      const ahead = heard === undefined ? Infinity : (heard - wanted) / segment.speed;
      // Slowed sound may be late rather than early, which nobody notices.
      if (
        second < edge || segment.speed > FASTEST_HEARD_SPEED
          ? heard !== undefined
          : ahead > 0.04 || ahead < -0.1
      )
        faults.push(`the sound at ${middle.toFixed(2)}s (${segment.speed}x) is ${ahead.toFixed(3)}s ahead`);
    }
    expect(faults).toEqual([]);
  },
  240_000,
);
