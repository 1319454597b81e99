import { rmSync } from "node:fs";
import { join } from "node:path";
import type { SegmentRef } from "#model/clip.ts";
import type { EditSegment } from "#model/editSegments.ts";
import { RenderService } from "./renderService.ts";
import { ffmpeg, played, recordFragments, testClip, testFolder, testLayout } from "./testing/testFootage.ts";

/** Exports of 300 s of 1080p60, each beside one plain ffmpeg command that makes the same video. */

interface Scene {
  at: (name: string) => string;
  service: RenderService;
  footage: SegmentRef[];
  joined: string;
}

let scene: Promise<Scene> | undefined;

async function record(): Promise<Scene> {
  const { path } = await testFolder();
  process.once("exit", () => rmSync(path, { recursive: true, force: true }));
  const at = (name: string) => join(path, name);
  const [loop, joined] = [at("loop.mp4"), at("joined.mp4")];
  const encode = ["-c:v", "libx264", "-preset", "veryfast", "-g", "120", "-pix_fmt", "yuv420p"];
  await ffmpeg("-f", "lavfi", "-i", "testsrc2=s=1920x1080:r=60:d=10", ...encode, loop);
  const footage = await recordFragments(
    at("recording"),
    ["-stream_loop", "29", "-i", loop, "-c", "copy"],
    10,
  );
  const service = new RenderService({ tempRoot: at("temp"), thumbnailRoot: at("stills") });
  await service.materializeClipPreview(testClip(footage, []), joined);
  return { at, service, footage, joined };
}

const starts = Array.from({ length: 10 }, (_, index) => index * 30);
/** Ten cuts of 6 s. */
const cuts = starts.map((start) => played(start + 5, start + 11));
/** All 300 s in about 60 s. */
const speeds = starts.flatMap((start) => [
  played(start, start + 3),
  played(start + 3, start + 9, 4),
  played(start + 9, start + 14, 8),
  played(start + 14, start + 30, 16),
]);

/** What every trader waits for: half a minute as it was recorded, in three fragments. */
const trade = [played(0, 30)];

const FILL_RIGHT = "crop=607:1080:1313:0,scale=1080:1920,setsar=1[out]";

export const figures = {
  "preview-first": () =>
    compare(async ({ service, footage, at }) => {
      await service.materializeClipPreview(testClip(footage.slice(0, 6), []), at("preview.mp4"));
    }, 1),
  "export-trade": () => compare(exportStory(trade, 3), plainExport(trade, FILL_RIGHT)),
  "export-cuts": () => compare(exportStory(cuts), plainExport(cuts, FILL_RIGHT)),
  "export-speeds": () => compare(exportStory(speeds), plainExport(speeds, FILL_RIGHT)),
  "export-layout": () => compare(exportLayout, plainLayoutExport),
};

type Work = (scene: Scene) => Promise<unknown>;

/** Seconds of our work, against those of the plain command or a fixed goal. */
async function compare(ours: Work, plain: Work | number) {
  scene ??= record();
  const ready = await scene;
  const value = await secondsOf(() => ours(ready));
  const baseline = typeof plain === "number" ? plain : await secondsOf(() => plain(ready));
  return { value, unit: "s", baseline };
}

async function secondsOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return (performance.now() - start) / 1000;
}

const editedClip = (footage: SegmentRef[], plan: EditSegment[]) => testClip(footage, plan, {}, {});

const exportStory =
  (plan: EditSegment[], fragments?: number): Work =>
  ({ service, footage, at }) =>
    service.renderClip(editedClip(footage.slice(0, fragments), plan), "story", at("story.mp4"));

function plainExport(plan: readonly EditSegment[], shape: string, inputs: readonly string[] = []): Work {
  const parts = plan.map(
    ({ start, end, speed }, index) =>
      `[0:v]trim=start=${start}:end=${end},setpts=(PTS-STARTPTS)/${speed}[part${index}]`,
  );
  const labels = plan.map((_, index) => `[part${index}]`).join("");
  const graph = `${parts.join(";")};${labels}concat=n=${plan.length},fps=60,${shape}`;
  const encode = ["-c:v", "libx264", "-preset", "veryfast", "-crf", "20", "-pix_fmt", "yuv420p"];
  const output = ["-map", "[out]", ...encode, "-movflags", "+faststart"];
  return ({ joined, at }) =>
    ffmpeg("-i", joined, ...inputs, "-filter_complex", graph, ...output, at("plain.mp4"));
}

const CHART = { x: 40, y: 400, width: 1000, height: 760, radius: 0.08 };

const exportLayout: Work = ({ service, footage, at }) => {
  const { x, y, width, height, radius } = CHART;
  const rect = { x: x / 1080, y: y / 1920, width: width / 1080, height: height / 1920 };
  const chart = { kind: "chart", cornerRadius: radius, rect } as const;
  const layout = { ...testLayout("mobile", [chart]), background: "#10203a" };
  return service.renderClipWithLayout(editedClip(footage, cuts), layout, at("layout.mp4"));
};

const plainLayoutExport: Work = async (scene) => {
  const { x, y, width, height, radius } = CHART;
  const corner = radius * height;
  const beyond = (axis: string, side: number) => `max(abs(${axis}-${side / 2})-${side / 2 - corner},0)`;
  const inside = `lte(hypot(${beyond("X", width)},${beyond("Y", height)}),${corner})`;
  const mask = scene.at("mask.png");
  const box = `color=black:s=${width}x${height}:d=1,format=gray,geq=lum='255*${inside}'`;
  await ffmpeg("-f", "lavfi", "-i", box, "-frames:v", "1", mask);
  const shape = [
    `scale=${width}:${height}:force_original_aspect_ratio=increase,crop=${width}:${height},setsar=1[chart]`,
    "[chart][1:v]alphamerge[rounded]",
    "color=0x10203a:s=1080x1920:r=60[canvas]",
    `[canvas][rounded]overlay=${x}:${y}:shortest=1[out]`,
  ];
  return plainExport(cuts, shape.join(";"), ["-i", mask])(scene);
};
