/*
 * Measures how long exports take and how much memory they hold, and returns each figure with a
 * unit and a baseline. Footage is generated with ffmpeg when a figure first asks for it, and kept
 * for the others until the process exits. Most figures build one plan of segments, give it both to
 * the render service and to a plain ffmpeg command, and time the two in turns. The preview and the
 * memory figure have fixed baselines instead. A recording has to be awaited before any other path
 * is built, since it creates the folder that holds all files.
 */
import { readFileSync, rmSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { availableParallelism } from "node:os";
import { join } from "node:path";
import { readCaption } from "#model/captions/variables.ts";
import type { ClipRecord, SegmentRef } from "#model/clip.ts";
import { WHITE } from "#model/colors.ts";
import type { EditSegment } from "#model/editing/editSegments.ts";
import { mapSourceRangeToOutputSpans } from "#model/editing/outputTime.ts";
import { buildSubtitleDocument } from "./drawing/subtitleDocument.ts";
import { decomposeAtempo } from "./programs/filterText.ts";
import { defaultSpawn, type ProcessSpawner } from "./programs/mediaProcess.ts";
import { RenderService } from "./renderService.ts";
import {
  ffmpeg,
  LIVE_VP8,
  played,
  recordFragments,
  testClip,
  testFolder,
  testLayout,
} from "./testing/testFootage.ts";

/**
 * Exports of 1080p, each beside the one ffmpeg command with which a competent user makes the same video from a
 * recording that is joined already: it seeks to each cut and encodes with the same settings.
 */

let folder: string | undefined;
/**
 * Works only once a recording has set the folder.
 */
const at = (name: string) => join(folder!, name);
/**
 * Each call makes a new service, so that nothing an instance holds in memory passes from one run
 * to the next.
 */
const service = (spawn?: ProcessSpawner) =>
  new RenderService({ tempRoot: at("temp"), thumbnailRoot: at("stills"), spawn });

/**
 * The same footage twice: as fragments of ten seconds for the service, and as one file for the
 * plain command. The rate is in frames per second.
 */
interface Recording {
  footage: SegmentRef[];
  joined: string;
  rate: number;
}

const X264 = ["-c:v", "libx264", "-preset", "veryfast", "-pix_fmt", "yuv420p", "-colorspace", "bt709"];

/** Ten seconds of the source over and over, with a key frame every two; recorded when it is first asked for. */
function recorded(name: string, source: string, rate: number, seconds: number): () => Promise<Recording> {
  const record = async () => {
    // The first recording makes the folder and later ones share it. An exit handler cannot wait
    // for promises, so the removal is synchronous.
    if (!folder) {
      folder = (await testFolder()).path;
      process.once("exit", () => rmSync(folder!, { recursive: true, force: true }));
    }
    const [loop, joined] = [at(`${name}-loop.mp4`), at(`${name}.mp4`)];
    await ffmpeg("-f", "lavfi", "-i", source, "-t", "10", ...X264, "-g", String(2 * rate), loop);
    // The option counts repeats after the first pass: 300 s need 29 of them. The length therefore
    // has to be a multiple of ten.
    const looped = ["-stream_loop", String(seconds / 10 - 1), "-i", loop, "-c", "copy"];
    const footage = await recordFragments(at(name), looped, 10);
    await service().materializeClipPreview(testClip(footage, []), joined);
    return { footage, joined, rate };
  };
  // Keeps the promise and not its result, so that a second caller waits for the same recording
  // instead of starting another.
  let recording: Promise<Recording> | undefined;
  return () => (recording ??= record());
}

const fiveMinutes = recorded("busy", "testsrc2=s=1920x1080:r=60", 60, 300);
/** Like a chart, most of it stands still. */
const twentyMinutes = recorded("calm", "testsrc2=s=640x1080:r=30,pad=1920:1080:1280:0", 30, 1200);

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

/** A hundred segments of 20 minutes: spoken ones, each followed by a fast one and a cut. */
const talk = Array.from({ length: 50 }, (_, index) => index * 24 + 0.7).flatMap((start) => [
  played(start, start + 2),
  played(start + 2, start + 10, 8),
]);

/**
 * The crop ends at the right edge, as 1313 + 607 = 1920. Its shape is only nearly 9:16, so setsar
 * makes the pixels square after scaling.
 */
const FILL_RIGHT = "crop=607:1080:1313:0,scale=1080:1920,setsar=1";

export const figures = {
  "preview-first": async () => {
    // Awaited before the clock starts, so that making the footage does not count.
    const { footage } = await fiveMinutes();
    const clip = testClip(footage.slice(0, 6), []);
    const value = await secondsOf(() => service().materializeClipPreview(clip, at("preview.mp4")));
    return { value, unit: "s", baseline: 1 };
  },
  "export-trade": () => compareStory(trade, 3),
  "export-limit": measureLimit,
  "export-cuts": () => compareStory(cuts),
  "export-speeds": () => compareStory(speeds),
  "export-layout": compareLayout,
  "export-talk": compareTalk,
  "export-memory": measureMemory,
};

/** The medians of several runs. The two take turns, so that whatever else the computer does slows down both. */
async function compare(ours: () => Promise<number>, plain: () => Promise<number>, turns = 3) {
  const seconds: { ours: number; plain: number }[] = [];
  for (let turn = 0; turn < turns; turn++) seconds.push({ ours: await ours(), plain: await plain() });
  // The middle of three sorted runs has index 1, that of five has index 2. Each side has its own
  // median, so the two may come from different turns.
  const median = (of: "ours" | "plain") => seconds.map((turn) => turn[of]).sort((a, b) => a - b)[turns >> 1]!;
  return { value: median("ours"), unit: "s", baseline: median("plain") };
}

const compareTimes = (ours: () => Promise<unknown>, plain: () => Promise<unknown>) =>
  compare(
    () => secondsOf(ours),
    () => secondsOf(plain),
  );

/** Compares with the shortest time there could be: the work of the plain command, shared evenly among all cores. */
async function measureLimit() {
  const { ours, plain } = await story(trade, 3);
  const limit = async () => {
    // ffmpeg reports the processor time at its info level, on stderr, where the next line looks
    // for it.
    const { stderr } = await plain("-v", "info", "-benchmark");
    const [, user, system] = /utime=([\d.]+)s stime=([\d.]+)s/.exec(stderr)!.map(Number);
    // With 80 s of user and 4 s of system time on 8 cores, the limit is 10.5 s.
    return (user! + system!) / availableParallelism();
  };
  return compare(() => secondsOf(ours), limit, 5);
}

async function secondsOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return (performance.now() - start) / 1000;
}

/** The inputs and the graph that cut a file's picture or sound into the named stream. */
function plainCut(
  path: string,
  plan: readonly EditSegment[],
  kinds: ("v" | "a")[],
  name: string,
  firstInput = 0,
) {
  // Segments that follow each other without a gap share one input, so the file is opened once per
  // gap and not once per segment. The ends have to match exactly. The speeds plan has no gaps and
  // needs one input, while the ten cuts need ten.
  const reads: EditSegment[][] = [];
  for (const segment of plan)
    if (reads.at(-1)?.at(-1)?.end === segment.start) reads.at(-1)!.push(segment);
    else reads.push([segment]);
  // Placed before -i, the times make ffmpeg seek in the input instead of decoding all that comes
  // before the cut.
  const inputs = reads.flatMap((read) => [
    "-ss",
    `${read[0]!.start}`,
    "-to",
    `${read.at(-1)!.end}`,
    "-i",
    path,
  ]);
  const parts = reads.flatMap((read, input) =>
    read.flatMap(({ start, end, speed }) => {
      // Times count from the start of the read, because ffmpeg shifts a sought input to begin at
      // zero. The cut from 35 to 41 s becomes trim=0:6.
      const trim = `trim=${start - read[0]!.start}:${end - read[0]!.start}`;
      const tempo = decomposeAtempo(speed).map((factor) => `,atempo=${factor}`);
      const filters = {
        v: `${trim},setpts=(PTS-STARTPTS)/${speed}`,
        a: `a${trim},asetpts=PTS-STARTPTS${tempo.join("")}`,
      };
      // For each segment the picture comes before the sound, which is the order in which concat
      // expects its inputs.
      return kinds.map((kind) => `[${firstInput + input}:${kind}]${filters[kind]}`);
    }),
  );
  const labels = parts.map((_, index) => `[${name}${index}]`);
  // concat has one video stream by default, so only the sound is counted here. The kinds must
  // therefore be "v" alone or "v" and then "a". The outputs are named like [cutv] or [cameraa].
  const concat = `concat=n=${plan.length}:a=${kinds.length - 1}${kinds.map((kind) => `[${name}${kind}]`).join("")}`;
  const graph = [...parts.map((part, index) => part + labels[index]), labels.join("") + concat];
  // The next free input number lets a caller append another cut or a mask without a clash.
  return { inputs, graph, nextInput: firstInput + reads.length };
}

/**
 * Nothing is mapped by hand: ffmpeg puts the graph's unlabelled outputs into the file, so the last
 * filter of each stream must have no output label.
 */
const plainExport = (inputs: readonly string[], graph: readonly string[], report: readonly string[] = []) =>
  ffmpeg(
    ...[
      ...report,
      ...inputs,
      "-filter_complex",
      graph.join(";"),
      ...X264,
      "-crf",
      "20",
      "-b:a",
      "192k",
      "-ac",
      "2",
    ],
    ...["-movflags", "+faststart", at("plain.mp4")],
  );

async function compareStory(...edit: Parameters<typeof story>) {
  const { ours, plain } = await story(...edit);
  return compareTimes(ours, plain);
}

/**
 * Prepares both sides from one plan without running them. Without a number of fragments, the clip
 * gets the whole recording.
 */
async function story(plan: EditSegment[], fragments?: number) {
  const { footage, joined, rate } = await fiveMinutes();
  const { inputs, graph } = plainCut(joined, plan, ["v"], "cut");
  const clip = testClip(footage.slice(0, fragments), plan, {}, {});
  return {
    ours: () => service().renderClip(clip, "story", at("story.mp4")),
    plain: (...report: string[]) =>
      plainExport(inputs, [...graph, `[cutv]fps=${rate},${FILL_RIGHT}`], report),
  };
}

/** Writes a picture that is white where the formula holds. */
async function plainMask(width: number, height: number, inside: string): Promise<string[]> {
  // The formula yields 1 or 0, hence the factor 255. The quotes keep its commas from ending the
  // filter.
  const mask = `color=black:s=${width}x${height}:d=1,format=gray,geq=lum='255*${inside}'`;
  await ffmpeg("-f", "lavfi", "-i", mask, "-frames:v", "1", at("mask.png"));
  return ["-i", at("mask.png")];
}

async function compareLayout() {
  const { footage, joined, rate } = await fiveMinutes();
  const [x, y, width, height, cornerRadius] = [40, 400, 1000, 760, 0.08];
  const rect = { x: x / 1080, y: y / 1920, width: width / 1080, height: height / 1920 };
  const layout = { ...testLayout("mobile", [{ kind: "chart", cornerRadius, rect }]), background: "#10203a" };

  // The corner is 60.8 px. Along each axis, beyond() tells how far a pixel lies past the straight
  // part of the side, and is 0 within it. The middle of an edge gives (60.8, 0) and stays, while
  // the outermost corner gives (60.8, 60.8), a distance of 86, and is cut off.
  const corner = cornerRadius * height;
  const beyond = (axis: string, side: number) => `max(abs(${axis}-${side / 2})-${side / 2 - corner},0)`;
  const mask = await plainMask(
    width,
    height,
    `lte(hypot(${beyond("X", width)},${beyond("Y", height)}),${corner})`,
  );
  const { inputs, graph, nextInput } = plainCut(joined, cuts, ["v"], "cut");
  // The picture is scaled until it covers the box, then cropped to it. The colour source never
  // ends, so shortest=1 has to stop the overlay with the chart.
  const drawing = [
    `[cutv]fps=${rate},scale=${width}:${height}:force_original_aspect_ratio=increase,crop=${width}:${height},setsar=1[chart]`,
    `[chart][${nextInput}:v]alphamerge[rounded]`,
    `color=0x10203a:s=1080x1920:r=${rate}[canvas]`,
    `[canvas][rounded]overlay=${x}:${y}:shortest=1`,
  ];
  return compareTimes(
    () => service().renderClipWithLayout(testClip(footage, cuts, {}, {}), layout, at("layout.mp4")),
    () => plainExport([...inputs, ...mask], [...graph, ...drawing]),
  );
}

const READOUT = "{elapsed}  {upnl}";

async function compareTalk() {
  const { footage, joined, rate } = await twentyMinutes();
  const seconds = footage.length * 10;
  const webcamPath = await recordTalker(seconds);
  // A new value for each second, swinging between -400 and 400, so that the readout keeps
  // changing.
  const pnlTimeline = Array.from({ length: seconds }, (_, atSeconds) => ({
    atSeconds,
    pnl: Math.round(400 * Math.sin(atSeconds / 7)),
    unit: "USD" as const,
  }));
  const whole = { startSeconds: 0, endSeconds: seconds };
  const clip = testClip(
    footage,
    talk,
    { webcamPath, webcamHasAudio: true, pnlTimeline },
    { webcam: whole, overlays: [{ id: "readout", text: READOUT, position: "bottom", ...whole }] },
  );

  await writeFile(at("plain.ass"), plainSubtitles(clip, seconds));
  const mask = await plainMask(422, 422, "lte(hypot(X-211,Y-211),211)");
  const screen = plainCut(joined, talk, ["v"], "screen");
  // The talk plan has a gap after every second segment and so takes 50 inputs for the screen. The
  // camera's are numbered from 50, and the mask is input 100, which is why it has to be passed
  // last.
  const camera = plainCut(webcamPath, talk, ["v", "a"], "camera", screen.nextInput);
  const drawing = [
    `[screenv]fps=${rate},${FILL_RIGHT}[chart]`,
    `[camerav]fps=${rate},scale=-2:422,crop=422:422[face]`,
    `[face][${camera.nextInput}:v]alphamerge[inset]`,
    `[chart][inset]overlay=49:86,subtitles=${at("plain.ass")}`,
    "[cameraa]anull",
  ];
  // The subtitles and the mask are written by now, so neither side's time includes them.
  return compareTimes(
    () => service().renderClip(clip, "story", at("talk.mp4")),
    () =>
      plainExport(
        [...screen.inputs, ...camera.inputs, ...mask],
        [...screen.graph, ...camera.graph, ...drawing],
      ),
  );
}

/** A camera of 720p with sound, written live as a browser does. */
async function recordTalker(seconds: number): Promise<string> {
  // Only ten seconds are encoded. They are then repeated by copying, so the length must be a
  // multiple of ten here too.
  const [loop, path] = [at("camera-loop.webm"), at("camera.webm")];
  const source = ["-f", "lavfi", "-i", "testsrc2=s=1280x720:r=30", "-f", "lavfi", "-i", "sine", "-t", "10"];
  await ffmpeg(...source, ...LIVE_VP8, "-b:v", "1M", "-g", "100", "-c:a", "libopus", loop);
  await ffmpeg("-stream_loop", String(seconds / 10 - 1), "-i", loop, "-c", "copy", "-live", "1", path);
  return path;
}

function plainSubtitles(clip: ClipRecord, seconds: number): string {
  // Each second of the source has its own text, read at its start. Cuts and speeds decide where it
  // lands in the output, and the lists of spans are joined into one.
  const cues = Array.from({ length: seconds }, (_, second) =>
    mapSourceRangeToOutputSpans(talk, second, second + 1).map((span) => ({
      ...span,
      text: readCaption(READOUT, clip, second),
    })),
  ).flat();
  const look = { fontName: "Helvetica", fontSize: 96, color: WHITE, bold: false, align: "center" } as const;
  return buildSubtitleDocument({ width: 1080, height: 1920 }, [{ ...look, x: 540, y: 1650, cues }]);
}

/** The most that all programs of an export of 200 cuts hold at one time. Linux alone tells it this way. */
async function measureMemory() {
  const { footage } = await twentyMinutes();
  // Half a second is kept out of every six. The last cut ends at 1194.8 s, within the 1200 s of
  // footage.
  const plan = Array.from({ length: 200 }, (_, index) => played(index * 6 + 0.3, index * 6 + 0.8));
  const running = new Set<number | undefined>();
  // Wraps the usual spawner to know which child processes are alive. The memory of this process
  // itself is not counted.
  const watched: ProcessSpawner = (...args) => {
    const child = defaultSpawn(...args);
    running.add(child.pid);
    return child.once("exit", () => running.delete(child.pid));
  };
  // Memory that several programs share, such as a library's, counts once.
  const megabytesOf = (pid?: number) => {
    // A program may exit between the listing and the reading, and its file is then gone. It counts
    // as 0, as does everything on a system without /proc.
    try {
      return Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, "utf8"))![1]) / 1024;
    } catch {
      return 0;
    }
  };
  let value = 0;
  // Adds up all programs at one moment and keeps the highest sum, rather than adding peaks from
  // different moments. A peak shorter than 100 ms can be missed.
  const watching = setInterval(() => {
    value = Math.max(
      value,
      [...running].reduce<number>((sum, pid) => sum + megabytesOf(pid), 0),
    );
  }, 100);
  // The timer is cleared after a failure too, as it would otherwise keep the process running.
  await service(watched)
    .renderClip(testClip(footage, plan, {}, {}), "clean", at("memory.mp4"))
    .finally(() => clearInterval(watching));
  return { value, unit: "MB", baseline: 1000 };
}
