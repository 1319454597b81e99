/*
 * Measures how fast the editor opens, drags and plays across cuts with an hour of footage. Each
 * figure gets a fresh home folder and application, which are removed again when the measurement
 * ends or fails. The measuring functions that are handed to the page run there, so they use only
 * their arguments and the page's own globals. Dragging and playing need the editor open, so both
 * run the opening first and ignore its time.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { EditorElement } from "#page/editor/model/document.ts";
import { DEFAULT_REGION_STYLE, DEFAULT_TEXT_STYLE } from "#page/editor/model/limits.ts";
import { createEditorState, toUserEdit } from "#page/editor/model/savedEdit.ts";
import { segment } from "#page/editor/testing/plannedClip.ts";
import { editableClip, ffmpeg, writeLibrary } from "../driver/clips.ts";
import { enterWorkspace } from "../driver/editor.ts";
import { type DrivenWindow, startApplication } from "../driver/index.ts";

const HOUR = 3600;
const SEGMENTS = 200;
const ELEMENTS = 50;

/** The editor of the real window with an hour of 1080p footage, 200 segments and 50 elements. */
export const figures = {
  /** From the press on the clip's card to its first picture, the first time the editor is opened. */
  "editor-open": () =>
    withHourLongEdit(async (page) => {
      return { value: await page.evaluate(openingTime), unit: "ms", baseline: 500 };
    }),

  /** The work of the page's thread for a frame, in the dearest of three drags: the playhead, a bar, a caption. */
  "editor-drag": () =>
    withHourLongEdit(async (page) => {
      await page.evaluate(openingTime);
      const costs = [];
      // One after another in the same editor; the dearest of the three becomes the figure, so a
      // gain in one cannot hide a loss in another.
      for (const dragged of [".ce-caption", ".ce-bar[data-kind=text]", ".ce-segment"])
        costs.push(await workPerFrame(page, dragged));
      return { value: Math.max(...costs), unit: "ms", baseline: 8 };
    }),

  /** The longest time without a new picture around any of ten cuts. */
  "editor-cut": () =>
    withHourLongEdit(async (page) => {
      await page.evaluate(openingTime);
      const value = await page.evaluate(longestStillAtCuts, 10);
      return { value, unit: "ms", baseline: 50 };
    }),
};

async function withHourLongEdit<Result>(measure: (page: DrivenWindow) => Promise<Result>) {
  const home = mkdtempSync(join(tmpdir(), "velmora-bench-"));
  const clip = hourLongEdit(home);
  const sample = join(home, "sample.mp4");
  const chart = "smptebars=s=1920x1080:r=30:d=10,drawtext=text='%{pts}':fontsize=60:x=1500:y=500";
  // Only ten seconds are encoded. At 30 frames a second, -g 30 allows at most a second between key
  // frames, and -bf 0 leaves out B-frames.
  ffmpeg(
    "-f",
    "lavfi",
    "-i",
    chart,
    "-pix_fmt",
    "yuv420p",
    "-preset",
    "veryfast",
    "-bf",
    "0",
    "-g",
    "30",
    sample,
  );
  // Repeats the sample 359 times after its first run, 360 × 10 s = 3600 s, and copies the stream
  // instead of encoding an hour. With faststart the index stands at the front of the file.
  ffmpeg(
    "-stream_loop",
    String(HOUR / 10 - 1),
    "-i",
    sample,
    "-c",
    "copy",
    "-movflags",
    "+faststart",
    clip.rawPath!,
  );
  writeLibrary(home, [clip]);
  const application = await startApplication({ home });
  try {
    const page = await enterWorkspace(application);
    await page.resize(1680, 1050);
    // By text: asking for roles would switch on the accessibility tree, which costs time in every frame.
    await page.click("Clip library");
    await page.waitFor("the clip's card", () => !!document.querySelector("[aria-label='Open the ES clip']"));
    return await measure(page);
  } finally {
    // The application has to end before its home folder is removed.
    await application.quit();
    await removeFolder(home);
  }
}

function hourLongEdit(home: string): ClipRecord {
  const segments = Array.from({ length: SEGMENTS }, (_, index) => {
    // One segment in every 18 s of footage, shifted by up to 1.35 s and alternating between 1x and
    // 2x. Index 5 starts at 90 + 0.45 = 90.45 s and takes 2.4 s of footage at 2x. Each one plays
    // for 1.2 s, so the whole edit lasts 240 s.
    const [start, speed] = [(index * HOUR) / SEGMENTS + (index % 4) * 0.45, 1 + (index % 2)];
    return segment(start, start + 1.2 * speed, speed);
  });
  const pnlTimeline = Array.from({ length: HOUR }, (_, atSeconds) => ({
    atSeconds,
    pnl: atSeconds % 97,
    unit: "USD" as const,
  }));
  const clip = editableClip(home, "ES", HOUR, segments, { pnlTimeline });
  const tracks = [1, 2, 3].map((row) => ({ id: `row-${row}`, kind: "element" as const, name: `Row ${row}` }));
  const elements = Array.from({ length: ELEMENTS }, (_, index): EditorElement => {
    // Elements start 72 s apart and last 140 s, so neighbours overlap. They take turns on three
    // rows, where the next one starts 216 s later, so none overlaps another in its own row.
    const startSeconds = (index * HOUR) / ELEMENTS;
    const common = {
      id: `element-${index}`,
      trackId: tracks[index % 3]!.id,
      startSeconds,
      endSeconds: startSeconds + 140,
    };
    const source = { x: 0.7, y: 0.4, width: 0.25, height: 0.2 };
    return index % 5 === 1
      ? { kind: "region", ...common, source, frame: { ...source, x: 0.1 }, style: DEFAULT_REGION_STYLE }
      : {
          kind: "text",
          ...common,
          content: "{symbol} {upnl}",
          style: DEFAULT_TEXT_STYLE,
          position: { x: 0.3, y: 0.8 },
        };
  });
  return { ...clip, userEdit: toUserEdit({ ...createEditorState(clip), tracks, elements }) };
}

async function openingTime(): Promise<number> {
  const start = performance.now();
  document.querySelector<HTMLElement>("[aria-label='Open the ES clip']")!.click();
  // A readyState above 1 means that the video has data for its current position; a missing video
  // counts as 0.
  const hasPicture = () =>
    (document.querySelector<HTMLVideoElement>(".ce-video[data-active=true]")?.readyState ?? 0) > 1;
  while (!hasPicture() || !document.querySelector(".ce-elements button")) {
    if (performance.now() - start > 30_000) throw new Error("The editor did not open.");
    await new Promise(requestAnimationFrame);
  }
  // The timer set inside the frame callback runs after that callback, which leaves the browser
  // room to paint before the clock is read.
  await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)));
  return performance.now() - start;
}

/** One move of the pointer in each frame. */
async function workPerFrame(page: DrivenWindow, dragged: string): Promise<number> {
  const FRAMES = 200;
  const before = await page.workMs();
  await page.evaluate(
    async (selector: string, frames: number) => {
      const element = document.querySelector(selector)!;
      const { x, y, width, height } = element.getBoundingClientRect();
      // Starts at the element's middle and goes 3 px to the right per frame, 600 px in all. The
      // events bubble, so listeners further up receive them too.
      const send = (type: string, frame: number) =>
        element.dispatchEvent(
          new PointerEvent(type, {
            bubbles: true,
            clientX: x + width / 2 + frame * 3,
            clientY: y + height / 2,
          }),
        );
      send("pointerdown", 0);
      for (let frame = 1; frame <= frames; frame++) {
        send("pointermove", frame);
        await new Promise(requestAnimationFrame);
      }
      send("pointerup", frames);
    },
    dragged,
    FRAMES,
  );
  // The work of pressing and releasing is included, spread over the 200 frames.
  return ((await page.workMs()) - before) / FRAMES;
}

/**
 * A picture is new when the visible video presents a frame, and when the other video becomes the visible one. Times
 * are those on the display: the page hears of a frame now before it is shown, now after.
 */
async function longestStillAtCuts(wantedCuts: number): Promise<number> {
  const NEAR_MS = 200;
  const DISPLAY_FRAME_MS = 1000 / 60;
  const pictures: number[] = [];
  const cuts: number[] = [];
  for (const video of document.querySelectorAll<HTMLVideoElement>(".ce-video")) {
    // A callback is good for one frame only, so it registers itself again, also while its video is
    // hidden and its frames are not counted.
    const onFrame: VideoFrameRequestCallback = (_, { expectedDisplayTime }) => {
      if (video.dataset.active === "true") pictures.push(expectedDisplayTime);
      video.requestVideoFrameCallback(onFrame);
    };
    video.requestVideoFrameCallback(onFrame);
  }
  const visible = () => document.querySelector(".ce-video[data-active=true]");
  const end = performance.now() + 60_000;
  let shown = visible();
  document.querySelector<HTMLElement>("[aria-label=Play]")!.click();
  // Goes on until one cut more than wanted has been seen, so that the time after the last measured
  // cut is recorded as well.
  while (cuts.length <= wantedCuts && performance.now() < end) {
    const displayed = (await new Promise(requestAnimationFrame)) + DISPLAY_FRAME_MS;
    if (visible() === shown) continue;
    shown = visible();
    cuts.push(displayed);
    pictures.push(displayed);
  }
  if (cuts.length <= wantedCuts) throw new Error("The edit did not play across its cuts.");
  // Frames of two videos and the cuts themselves arrive out of order, but the gaps below need
  // neighbours in time.
  pictures.sort((a, b) => a - b);
  // After slice(1), index points at the picture before. A gap counts when it touches the 200 ms on
  // either side of the cut: for a cut at 1000, pictures at 780 and 820 give 40 ms, and those at
  // 700 and 780 give nothing.
  const stillsAround = (cut: number) =>
    pictures
      .slice(1)
      .flatMap((at, index) =>
        at > cut - NEAR_MS && pictures[index]! < cut + NEAR_MS ? [at - pictures[index]!] : [],
      );
  return Math.max(...cuts.slice(0, wantedCuts).flatMap(stillsAround));
}
