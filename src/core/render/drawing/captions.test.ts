import { writeFile } from "node:fs/promises";
import { describe, expect, test } from "vitest";
import { rawClip } from "#core/library/testing/clips.ts";
import type { ShellWindow } from "#desktop/shell.ts";
import type { ClipRecord, TextOverlay } from "#model/clip.ts";
import type { RenderService } from "../renderService.ts";
import { ffmpeg, pixelsAt, played, TINY, testClip, testLayout } from "../testing/testFootage.ts";
import { testRecording } from "../testing/testRecording.ts";
import { colorDistance, framesOf } from "../testing/timedFootage.ts";

const { at, footage, service, serviceWithBrowser } = testRecording();

const text = (more: Partial<TextOverlay>): TextOverlay => ({
  id: "caption",
  text: "",
  startSeconds: 0,
  endSeconds: 8,
  position: "center",
  ...more,
});

describe("captions", () => {
  test("read letter for letter, for exactly their seconds", async () => {
    const words = "it's 50%: [a], {b}; \\N \\ =x";
    const clip = testClip(
      footage,
      [played(0.9, 1.1), played(4.8, 5.2, 2)],
      {},
      { overlays: [text({ text: words, startSeconds: 1, endSeconds: 5 })] },
    );
    const { outputPath } = await service().renderClip(clip, "clean", at("caption.mp4"));

    await writeFile(at("words.txt"), words);
    const expected = at("expected.png");
    const drawn = `drawtext=textfile=${at("words.txt")}:expansion=none:font=Helvetica:fontcolor=white:fontsize=54:x=(w-text_w)/2:y=(h-text_h)/2`;
    const grey = "color=0x3f3f3f:s=1920x1080";
    await ffmpeg("-f", "lavfi", "-i", grey, "-vf", drawn, "-frames:v", "1", expected);
    const bright = "format=gray,lut=y='gt(val,200)*255',crop=900:120";
    /** On a grid of 5 by 5 pixels, from the highest letter on: each way of drawing has its own height for a line. */
    const lettersIn = (picture: Buffer) => {
      const top = Math.floor(picture.indexOf(255) / 900) * 900;
      const cells: number[] = Array(180 * 11).fill(0);
      picture.subarray(top, top + 900 * 55).forEach((grey, at) => {
        cells[Math.floor(at / 4500) * 180 + Math.floor((at % 900) / 5)]! += grey / 25;
      });
      return cells;
    };
    const video = await pixelsAt(outputPath, 0, bright, 12);
    const frames = Array.from({ length: 12 }, (_, frame) =>
      video.subarray(frame * 900 * 120, (frame + 1) * 900 * 120),
    );
    const [seen, wanted] = [lettersIn(frames[6]!), lettersIn(await pixelsAt(expected, 0, bright))];
    expect(Math.max(...wanted)).toBeGreaterThan(100);
    expect(Math.max(...seen.map((value, index) => Math.abs(value - wanted[index]!)))).toBeLessThan(128);

    const shown = frames.flatMap((letters, frame) => (letters.includes(255) ? [frame] : []));
    expect(shown).toEqual([3, 4, 5, 6, 7, 8]);
  });

  test("of several lines are centred line by line in one box, where an empty line has its place", async () => {
    const caption = text({ text: "HHHHHHHH\n\nHH", fontSize: 0.1, backgroundColor: "rgba(0, 0, 255, 0.5)" });
    const clip = testClip(footage, [played(0, 0.2)], {}, { overlays: [caption] });
    const { outputPath } = await service().renderClip(clip, "square", at("lines.mp4"));
    const picture = await pixelsAt(outputPath, 0.1, "null");
    const extent = (from: number, to: number) => {
      const columns = Array.from({ length: 1080 }, (_, x) => x).filter((x) =>
        Array.from({ length: to - from }, (_, row) => picture[(from + row) * 1080 + x]!).some(
          (grey) => grey > 160,
        ),
      );
      return { middle: (columns[0]! + columns.at(-1)!) / 2, width: columns.at(-1)! - columns[0]! };
    };
    const [long, short] = [extent(370, 460), extent(620, 710)];
    expect(picture.subarray(460 * 1080, 620 * 1080).some((grey) => grey > 160)).toBe(false);
    expect(short.width).toBeLessThan(long.width / 3);
    expect(Math.abs(long.middle - 540)).toBeLessThan(4);
    expect(Math.abs(short.middle - 540)).toBeLessThan(4);
    // The box is as dark beside the short line as between the lines.
    expect(Math.abs(picture[660 * 1080 + 400]! - picture[540 * 1080 + 400]!)).toBeLessThan(4);
  });
});

test.each([
  ["with a line break", "Stopped out\nagain"],
  ["with an emoji", "Target hit ☺"],
  ["with a coloured emoji", "Target hit 🎯"],
  ["that changes", "Held {elapsed}"],
  ["that is wider than the frame", "STOPPED OUT at breakeven, no trade"],
])("a caption %s is held inside the frame", async (_, words) => {
  const corners = [
    [0, 0],
    [0.5, 0.5],
    [1, 1],
  ].map(([x, y]) => text({ text: words, x, y, fontSize: 0.06 }));
  const clip = testClip(footage, [played(0, 2, 10)], {}, { overlays: corners });
  const { outputPath } = await serviceWithBrowser().renderClip(clip, "square", at("held.mp4"));
  const picture = await pixelsAt(outputPath, 0, "null");
  const [topLeft, middle, bottomRight] = [0, 1, 2].map(
    (third) =>
      picture.subarray(third * 360 * 1080, (third + 1) * 360 * 1080).filter((grey) => grey > 128).length,
  );
  expect(middle).toBeGreaterThan(1000);
  expect(topLeft! / middle!).toBeCloseTo(1, 1);
  expect(bottomRight! / middle!).toBeCloseTo(1, 1);
});

test.each(["{upnl}", "🟥 {upnl}"])(
  "only a reading of %s that is too wide leaves its place",
  async (words) => {
    const pnlTimeline = [1, 88_888_888].map((pnl, atSeconds) => ({ atSeconds, pnl, unit: "USD" as const }));
    const overlays = [text({ text: words, x: 0.8, y: 0.5, fontSize: 0.06, backgroundColor: "white" })];
    const clip = testClip(footage, [played(0.9, 1.1)], { pnlTimeline }, { overlays });
    const { outputPath } = await serviceWithBrowser().renderClip(clip, "square", at("place.mp4"));
    const rows = await pixelsAt(outputPath, 0, "format=gray,crop=iw:1:0:ih/2-30", 6);
    const [narrow, wide] = [0, 5].map((frame) => {
      const row = rows.subarray(frame * 1080, (frame + 1) * 1080);
      return { left: row.findIndex((grey) => grey > 200), right: row.findLastIndex((grey) => grey > 200) };
    });
    expect(Math.abs((narrow!.left + narrow!.right) / 2 - 0.8 * 1080)).toBeLessThan(4);
    expect(narrow!.right).toBeLessThan(1070);
    // Its box reaches beyond the frame, its letters do not.
    expect(wide!.right).toBe(1079);
    expect(wide!.left).toBeGreaterThan(500);
  },
);

const readings = [
  { atSeconds: 0, value: 1 },
  { atSeconds: 4 + 2 / 60, value: 8_888_888 },
  { atSeconds: 4 + 7 / 60, value: 1 },
].map((reading) => ({ ...reading, pnl: reading.value, unit: "USD" as const }));
const levelTimeline = readings.map(({ atSeconds, value, unit }) => ({
  atSeconds,
  stopLoss: { value, unit },
}));
const parts = readings.map(({ atSeconds: offsetSeconds, pnl, unit: pnlUnit }) => {
  const own = { clipId: `trade at ${offsetSeconds}`, offsetSeconds, pnl, pnlUnit };
  return { ...rawClip({ id: "" }), ...own, timeline: [] };
});

test.each<[string, Partial<ClipRecord>]>([
  ["{upnl}", { pnlTimeline: readings }],
  ["🟥 {upnl}", { pnlTimeline: readings }],
  ["{sl}.0000", { levelTimeline }],
  ["{pnl}", { merge: { mergedAt: "", parts, join: "copy" } }],
])("%s turns to its next reading on the very frame", async (words, facts) => {
  const overlays = [text({ text: words, fontSize: 0.2, backgroundColor: "white" })];
  const clip = testClip(footage, [played(4, 4.2)], facts, { ...TINY, overlays });
  const { outputPath } = await serviceWithBrowser().renderClip(clip, "clean", at("turn.mp4"), undefined, {
    frameRate: 60,
  });
  const wide = (await framesOf(outputPath)).flatMap((frame, index) =>
    frame.colorAt(40, 48)[0] > 200 ? [index] : [],
  );
  expect(wide).toEqual([2, 3, 4, 5, 6]);
});

test("a text whose browser dies midway is drawn without it, and the export says so", async () => {
  const window = {
    loadDocument: async () => {},
    destroy: () => {},
    run: async (script: string) => {
      if (script.startsWith("picturesOf")) throw new Error("The browser is gone.");
      return { x: 0, y: 0, width: 64, height: 32 };
    },
  };
  const shell = { createWindow: () => window as Partial<ShellWindow> as ShellWindow };
  const overlays = [text({ text: "🎯 HIT", fontSize: 0.5 })];
  const clip = testClip(footage, [played(0, 1)], {}, { ...TINY, overlays });
  const { outputPath, warnings } = await service({ shell }).renderClip(clip, "clean", at("gone.mp4"));
  expect(warnings).toEqual([expect.stringContaining("Coloured emoji could not be drawn")]);
  expect((await pixelsAt(outputPath, 0.5, "null")).some((grey) => grey > 200)).toBe(true);
});

/** A merged clip tells the time since the entry of each of its trades, and nothing before it. */
test("a readout with a coloured emoji is there only while it reads something", async () => {
  const parts = [0, 4].map((offsetSeconds) => ({
    clipId: `${offsetSeconds}`,
    offsetSeconds,
    durationSeconds: 4,
    timeline: [],
  }));
  const markers = [1, 6].map((offsetSeconds) => ({ type: "entry", offsetSeconds }));
  const clip = testClip(footage, [played(0, 8, 10)], {
    merge: { parts } as never,
    markers: markers as never,
  });
  const rect = { x: 0, y: 0, width: 1, height: 1 };
  const layout = testLayout("square", [{ kind: "elapsed", label: "🟥🟥", fontSize: 0.3, rect }]);
  const render = (service: RenderService) =>
    service.renderClipWithLayout(clip, layout, at("emoji.mp4"), undefined, { frameRate: 30 });
  const redFrames = async () =>
    (await framesOf(at("emoji.mp4"))).flatMap(({ colorAt }, index) => {
      const [red, green] = colorAt(48, 48);
      return red > 180 && green < 90 ? [index] : [];
    });

  expect((await render(serviceWithBrowser())).warnings).toEqual([]);
  expect(await redFrames()).toEqual([3, 4, 5, 6, 7, 8, 9, 10, 11, 18, 19, 20, 21, 22, 23]);

  const withoutBrowser = await render(service());
  expect(withoutBrowser.warnings).toEqual([expect.stringContaining("Coloured emoji could not be drawn")]);
  expect(await redFrames()).toEqual([]);
});

test.each(["HH", "🟥HHH"])(
  "a layout's background and the box of %s have the chosen colours",
  async (words) => {
    const box = {
      kind: "text",
      text: words,
      fontSize: 0.3,
      color: "#ff453a",
      background: "#ff453a",
    } as const;
    const layout = testLayout("square", [{ ...box, rect: { x: 0, y: 0, width: 1, height: 1 } }]);
    const clip = testClip(footage, [played(0, 0.1)]);
    const { outputPath } = await serviceWithBrowser().renderClipWithLayout(
      clip,
      { ...layout, background: "lime" },
      at("lime.mp4"),
    );
    const [frame] = await framesOf(outputPath);
    expect(colorDistance(frame!.colorAt(4, 4), [0, 255, 0])).toBeLessThanOrEqual(3);
    expect(colorDistance(frame!.colorAt(96, 48), [255, 69, 58])).toBeLessThanOrEqual(3);
  },
);

test("a layout's text is as large as a caption of the same size", async () => {
  const letter = { kind: "text", text: "H", fontSize: 0.2 } as const;
  const layout = testLayout("square", [{ ...letter, rect: { x: 0, y: 0.4, width: 0.5, height: 0.2 } }]);
  const caption = text({ text: "H", fontSize: 0.2, x: 0.75, y: 0.5 });
  const clip = testClip(footage, [played(0, 0.2)], {}, { overlays: [caption] });
  const { outputPath } = await service().renderClipWithLayout(clip, layout, at("letters.mp4"));
  const heightOf = async (side: number) => {
    const half = await pixelsAt(outputPath, 0.1, `crop=iw/2:ih:iw/2*${side}:0`);
    const rows = Array.from({ length: 1080 }, (_, row) => half.subarray(row * 540, (row + 1) * 540));
    return rows.filter((row) => row.some((grey) => grey > 128)).length;
  };
  const [inLayout, asCaption] = [await heightOf(0), await heightOf(1)];
  expect(asCaption).toBeGreaterThan(100);
  expect(Math.abs(inLayout - asCaption)).toBeLessThanOrEqual(3);
});

test("a layout's lines are as far apart beside a coloured emoji as without one", async () => {
  const layout = testLayout(
    "square",
    ["H\n\n\n\nH", "H\n🟥\n\n\nH"].map((words, half) => ({
      ...{ kind: "text", text: words, fontSize: 0.1 },
      rect: { x: half / 2, y: 0, width: 0.5, height: 1 },
    })),
  );
  const clip = testClip(footage, [played(0, 0.2)]);
  const { outputPath } = await serviceWithBrowser().renderClipWithLayout(clip, layout, at("far.mp4"));
  const heightOf = async (half: number) => {
    const picture = await pixelsAt(outputPath, 0.1, `crop=iw/2:ih:iw/2*${half}:0`);
    const isBright = (grey: number) => grey > 200;
    return (picture.findLastIndex(isBright) - picture.findIndex(isBright)) / 540;
  };
  const plain = await heightOf(0);
  expect(plain).toBeGreaterThan(500);
  expect(Math.abs(plain - (await heightOf(1)))).toBeLessThan(10);
});
