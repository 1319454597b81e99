/*
 * Checks that the editor's stage and the exported video show the same picture, by driving the
 * application on synthetic films. Each test saves an edit, renders it, opens the clip and steps
 * the player to chosen moments, where a screenshot of the stage and a frame of the file are
 * reduced to eight colours and compared both ways. One set of tests uses a fixed, crowded edit in
 * several formats; the other uses seeded random edits that also pass through undo and redo. All of
 * them share one application, one window and one clip, so each test overwrites the edit saved by
 * the one before.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createCanvas, loadImage } from "@napi-rs/canvas";
import { afterAll, beforeAll, expect, test } from "vitest";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import type { ClipRecord, ClipTemplate, ExportAspect } from "#model/clip.ts";
import type { Rect, Size } from "#model/geometry.ts";
import { placeWebcam } from "#page/editor/model/camera.ts";
import type { EditOperation } from "#page/editor/model/document.ts";
import {
  addRegionElement,
  addTextElement,
  setElementPosition,
  setRegionFrame,
} from "#page/editor/model/elements.ts";
import { DEFAULT_TEXT_STYLE } from "#page/editor/model/limits.ts";
import { outputDurationSeconds } from "#page/editor/model/plan.ts";
import { createEditorState, toUserEdit } from "#page/editor/model/savedEdit.ts";
import { segment } from "#page/editor/testing/plannedClip.ts";
import { randomOperation } from "#page/editor/testing/randomOperation.ts";
import { ask } from "../driver/bridge.ts";
import { clipFolder, editableClip, ffmpeg, writeLibrary } from "../driver/clips.ts";
import { boxOf, enterWorkspace, openInEditor, savedEdit } from "../driver/editor.ts";
import { type DrivenApplication, type DrivenWindow, startApplication, waitUntil } from "../driver/index.ts";

/**
 * The recording and the camera are made of a few pure colours, and each has a bar whose place tells its moment. The
 * stage and the exported frame must have every colour within 1 % of the frame of where the other has it.
 */

const home = mkdtempSync(join(tmpdir(), "velmora-stage-"));
/**
 * With the third number as speed, the segments last 0.1, 0.2, 0.1 and 0.2 s in the output. Output
 * second 0.1 is therefore source second 5.8, 0.2 is 6.2, 0.3 is 7 and 0.4 is 9. The second segment
 * runs across source second 6, where the recording changes its size.
 */
const cut = [segment(1, 1.1), segment(5.8, 6.6, 4), segment(7, 9, 20), segment(9, 9.1, 0.5)];
/**
 * The profit entries at 5.5 and 9 s fall between the first two segments and at the start of the
 * last one, so captions that show it have different values to get right. The camera film lasts 14
 * s, the 12 s of the clip plus the 2 s of the offset.
 */
const clip = editableClip(home, "ES", 12, cut, {
  region: { x: 0.1, y: 0, width: 0.9, height: 0.8 },
  recordedSize: { width: 640, height: 400 },
  webcamOffsetSeconds: -2,
  pnlTimeline: [0, 5.5, 9].map((atSeconds) => ({ atSeconds, pnl: atSeconds * 10, unit: "USD" })),
});

let application: DrivenApplication;
let page: DrivenWindow;

/** Every tenth of a second the bar jumps by a tenth of the height; each second it takes another width. */
function film(path: string, size: string, ground: string, patch: string, from = 0, to = 14): void {
  // The bar's place is computed from the frame number. With from = 6 and n = 13, x is 0.2 + 0.05 *
  // 7 = 0.55 of the width and y is 0.07 * 2 = 0.14 of the height. Adding from lets a second film
  // carry on the steps where the first one stopped. The quotes in the expression keep the comma
  // inside mod() from ending the filter.
  const length = `r=10:d=${to - from}`;
  const picture = `color=${ground}:s=${size}:${length},drawbox=x=iw*0.55:y=ih*0.3:w=iw*0.3:h=ih*0.2:c=${patch}:t=fill`;
  const bar = `color=yellow:s=320x16:${length}`;
  const place = `x='W*(0.2+0.05*floor((n-1)/10+${from}))':y='H*0.07*mod(n-1,10)'`;
  const tagged = ["-colorspace", "smpte170m", "-color_primaries", "bt709", "-color_trc", "iec61966-2-1"];
  ffmpeg(
    "-filter_complex",
    `${picture}[a];${bar}[b];[a][b]overlay=${place}`,
    ...tagged,
    "-crf",
    "8",
    "-pix_fmt",
    "yuv420p",
    path,
  );
}

/**
 * Builds the edit by running the operations in order, each on the state the previous one returned.
 * Element ids exist only once an element has been added, so later operations look them up in the
 * state they are given.
 */
function richEdit(edited: ClipRecord, aspect: ExportAspect) {
  // The second operation finds its element by content, so no two captions may share a text. The
  // red ground gives a caption a filled area that can be compared, in a colour that neither film
  // contains.
  const caption = (content: string, x: number, y: number): EditOperation[] => [
    (state) => {
      const style = { ...DEFAULT_TEXT_STYLE, backgroundColor: "#ff0000" };
      return addTextElement(state, { content, startSeconds: 4, endSeconds: 12, style });
    },
    (state) =>
      setElementPosition(
        state,
        state.elements.find((each) => "content" in each && each.content === content)!.id,
        x,
        y,
      ),
  ];
  const frame = { x: 0.05, y: 0.1, width: 0.35, height: 0.25 };
  // The recording's own frame is so small that the rounding of a long text, or of one at its edge, exceeds 1 %.
  const isSmall = aspect === "original";
  // The frame of the first region is set before the second region is added, so the search by kind
  // can find just the one.
  const operations: EditOperation[] = [
    (state) => placeWebcam(state, { frame }, { source: { x: 0.3, y: 0, width: 0.7, height: 0.9 } }),
    (state) => addRegionElement(state, { x: 0.25, y: 0.25, width: 0.5, height: 0.25 }),
    (state) =>
      setRegionFrame(state, state.elements.find(({ kind }) => kind === "region")!.id, {
        x: 0.1,
        y: 0.62,
        width: 0.6,
        height: 0.2,
      }),
    (state) => addRegionElement(state, { x: 0.62, y: 0.12, width: 0.3, height: 0.3 }),
    ...caption(isSmall ? "{symbol} {pnl}" : "{symbol}: stopped out at breakeven, no trade", 0.95, 0.88),
    ...caption("🟩🟦 {side}\n{elapsed} 🟦", 0.75, 0.5),
    ...caption("{upnl}", 0.7, isSmall ? 0.08 : 0),
  ];
  return toUserEdit(
    operations.reduce((state, operation) => operation(state).state, createEditorState(edited)),
  )!;
}

beforeAll(async () => {
  // Set before writeLibrary, so that the record written to disk already names the camera film.
  clip.webcamPath = join(clipFolder(home, clip.id), "camera.mp4");
  // The recorded window is resized after six seconds.
  film(join(home, "large.mp4"), "640x400", "blue", "0x00ff00", 0, 6);
  film(join(home, "narrow.mp4"), "480x400", "blue", "0x00ff00", 6);
  writeFileSync(join(home, "both.txt"), "file large.mp4\nfile narrow.mp4\n");
  // Copying the streams without encoding keeps both picture sizes in one file; encoding would
  // scale them to a single size. The names in the list are relative to the list's own folder.
  ffmpeg("-f", "concat", "-i", join(home, "both.txt"), "-c", "copy", clip.rawPath!);
  film(clip.webcamPath, "320x240", "magenta", "white");
  writeLibrary(home, [clip]);
  application = await startApplication({ home });
  page = await enterWorkspace(application);
  await page.resize(1680, 1050);
});
afterAll(async () => {
  // The application is undefined if the setup failed before starting it. It quits first because it
  // works in the folder removed next.
  await application?.quit();
  await removeFolder(home);
});

/** So many pixels may differ: where two edges meet at a sharp angle, the tip runs far for a shift of one pixel. */
const SLIVER_PIXELS = 30;
/**
 * The order is the index that colorsOf computes, red * 4 + green * 2 + blue, so red is 4 and
 * yellow is 6.
 */
const COLORS = ["black", "blue", "green", "cyan", "red", "magenta", "yellow", "white"];

/** Each pixel as the index of the nearest of the eight colours. */
async function colorsOf(png: Buffer, { width, height }: Size, part?: Rect): Promise<Uint8Array> {
  // Both pictures are drawn at the same given size, so one index means the same place in both
  // arrays. For a screenshot, part cuts out the stage.
  const image = await loadImage(png);
  const from = part ?? { x: 0, y: 0, width: image.width, height: image.height };
  const context = createCanvas(width, height).getContext("2d");
  context.drawImage(image, from.x, from.y, from.width, from.height, 0, 0, width, height);
  const { data } = context.getImageData(0, 0, width, height);
  // The top bit of a channel is 1 from 128 upwards, so (200, 90, 30) counts as red.
  const lit = (at: number) => data[at]! >> 7;
  return Uint8Array.from(
    { length: width * height },
    (_, at) => lit(at * 4) * 4 + lit(at * 4 + 1) * 2 + lit(at * 4 + 2),
  );
}

/** The colours that fill a spot of one picture and are nowhere near it in the other. Edges blend, and do not count. */
function misplaced(one: Uint8Array, other: Uint8Array, { width, height }: Size, file: Size): string[] {
  /** How many pixels of the stage show one of the file. */
  const pixel = Math.ceil(width / file.width);
  // One hundredth of each side, so 9 pixels for a width of 900. The loops leave out a border this
  // wide, which keeps the search window inside the picture.
  const [reachX, reachY] = [Math.round(width / 100), Math.round(height / 100)];
  const found = new Map<number, { pixels: number; near: string }>();
  for (let y = reachY; y < height - reachY; y++)
    for (let x = reachX; x < width - reachX; x++) {
      const at = y * width + x;
      const color = one[at]!;
      // A pixel passes at once if the other picture agrees, or if a neighbour one file pixel away
      // has another colour, which makes it part of an edge.
      let fine =
        other[at] === color || [-1, 1, -width, width].some((beside) => one[at + beside * pixel] !== color);
      // Searches the window in the other picture row by row and stops at the first hit.
      for (let dy = -reachY; dy <= reachY && !fine; dy++)
        fine = other.subarray(at + dy * width - reachX, at + dy * width + reachX + 1).includes(color);
      if (fine) continue;
      const near = `${COLORS[color]} at ${(x / width).toFixed(2)}, ${(y / height).toFixed(2)}`;
      found.set(color, { pixels: (found.get(color)?.pixels ?? 0) + 1, near });
    }
  // The limit counts file pixels. When a file pixel covers 2 by 2 stage pixels, 120 may differ
  // before a colour is reported, with the last place where it was found.
  return [...found.values()]
    .filter(({ pixels }) => pixels > SLIVER_PIXELS * pixel ** 2)
    .map(({ near }) => near);
}

/**
 * The frame rate of 30 must agree with the factor that expectSamePicture uses to pick a frame.
 */
const exportWith = (template: ClipTemplate): Promise<ClipRecord> =>
  ask(page, "renderClip", clip.id, template, { quality: "fast", frameRate: 30, revealWhenDone: false });

/** Compares the exported file's frames with the stage at these output seconds. */
async function expectSamePicture({ exportPath, verified }: ClipRecord, moments: number[]) {
  // Hidden elements keep their space, so the stage does not move, and the time in the transport
  // bar can still be read for the error message.
  await page.evaluate(
    `document.querySelectorAll(".toasts, .ce-transport").forEach((over) => { over.style.visibility = "hidden" })`,
  );

  for (const seconds of moments) {
    // Every moment is counted from the start, at ten key presses a second, so an earlier moment
    // leaves no offset. For 0.4 s that is 4 presses and frame 12 of the file.
    await page.press("Home");
    for (let step = 0; step < Math.round(seconds * 10); step++) await page.press("ArrowRight");
    const frame = ffmpeg(
      "-i",
      exportPath!,
      "-vf",
      `select='eq(n,${Math.round(seconds * 30)})'`,
      "-frames:v",
      "1",
      "-f",
      "apng",
      "-",
    );
    await waitUntil(`the stage to match at ${seconds} s`, async () => {
      // What is told above the stage may come or go, and moves it.
      const stage = await boxOf(page, ".ce-stage");
      expect(stage.width / stage.height).toBeCloseTo(verified!.width / verified!.height, 2);
      const size = { width: Math.round(stage.width), height: Math.round(stage.height) };
      const exported = await colorsOf(frame, size);
      const shown = await colorsOf(await page.screenshot(), size, stage);
      // Compared both ways, because something narrow that appears in one picture alone may have
      // enough of its background nearby to go unnoticed from the other side.
      const faults = {
        stage: misplaced(shown, exported, size, verified!),
        file: misplaced(exported, shown, size, verified!),
      };
      if (faults.stage.length + faults.file.length === 0) return true;
      const told = await page.evaluate(`document.querySelector(".ce-transport .ce-time").textContent`);
      throw new Error(`${JSON.stringify(faults)}, while the player tells ${told}`);
    });
  }
}

test.each<[ExportAspect, ClipTemplate, string?]>([
  ["original", "clean"],
  ["9:16", "clean"],
  ["9:16", "story"],
  ["4:5", "square"],
  ["1:1", "vertical"],
  ["16:9", "clean"],
  ["original", "clean", "builtin-mobile-vertical"],
])("the stage shows what the file holds: %s, %s, %s", async (aspect, template, selectedLayoutId) => {
  // The aspect is used twice: richEdit chooses its caption texts by it, and it is saved as the
  // format of the edit.
  await ask(page, "saveClipEdit", clip.id, { ...richEdit(clip, aspect), aspect, selectedLayoutId }, template);
  const exported = await exportWith(template);
  await openInEditor(page, clip);
  // On the way to 0.4 s, what plays the fast segment before it is left again while it opens.
  await expectSamePicture(exported, [0.1, 0.2, 0.4, 0.3]);
});

const LAYOUTS = ["builtin-desktop-chart-focus", "builtin-mobile-vertical", "builtin-square-post"];

/** Whatever a user might do, as long as some seconds are left; with captions of one pure colour. */
function randomEdit(random: () => number) {
  const whole = { sourceDurationSeconds: 12, estimatedDurationSeconds: 12, segments: [segment(0, 12)] };
  let state = createEditorState({ ...clip, autoEdit: whole });
  // A step that would leave 2 s or less is dropped and the state before it kept, so fewer than 30
  // may take effect.
  for (let step = 0; step < 30; step++) {
    const next = randomOperation(random, state, clip, LAYOUTS)(state).state;
    if (outputDurationSeconds(next.segments) > 2) state = next;
  }
  // Done after the last operation, so that none of them can change the colour again.
  const elements = state.elements.map((element) =>
    element.kind === "text"
      ? { ...element, style: { ...element.style, backgroundColor: "#ff0000" } }
      : element,
  );
  return toUserEdit({ ...state, elements })!;
}

async function cutByKeys(random: () => number) {
  for (const key of ["s", "s", "s", "m", "Delete"]) {
    for (let steps = Math.floor(random() * 6); steps > 0; steps--) await page.press("ArrowRight");
    await page.press(key);
  }
}

/**
 * Presses the key until the button is disabled. The bound on the loop turns a history that does
 * not end into a failed expectation instead of a hang.
 */
async function pressToTheEnd(button: "Undo" | "Redo", key: string) {
  const isOver = () => page.evaluate(`document.querySelector("[aria-label=${button}]").disabled`);
  for (let steps = 0; steps <= 100 && !(await isOver()); steps++) await page.press(key);
  expect(await isOver()).toBe(true);
}

/**
 * The default runs seeds 0, 1 and 2; a larger number in the environment adds further ones and
 * keeps these.
 */
const SEEDS = Number(process.env.SEEDS ?? 3);

test.each(Array.from({ length: SEEDS }, (_, seed) => seed))(
  "the stage shows what the file holds after random edits that were all undone and redone: %d",
  async (seed) => {
    const random = seededRandom(seed);
    const template = seed % 2 ? "clean" : "story";
    await ask(page, "saveClipEdit", clip.id, randomEdit(random), template);
    await openInEditor(page, clip);
    await cutByKeys(random);
    const edit = await savedEdit(page, clip);
    await pressToTheEnd("Undo", "Control+z");
    // Without this check, undo and redo that both did nothing would pass the comparison below.
    expect((await savedEdit(page, clip)).segments).not.toEqual(edit.segments);
    await pressToTheEnd("Redo", "Control+Shift+z");
    // The time of saving is left out of the comparison, as redoing may save the edit again.
    expect(await savedEdit(page, clip)).toEqual({ ...edit, updatedAt: expect.any(String) });
    const exported = await exportWith(template);

    await openInEditor(page, clip);
    // The key cuts may have left less than 2 s, so the real length limits the choice. A file of
    // 0.75 s gives 7 tenths and moments from 0 to 0.6, all before its end.
    const tenths = Math.min(20, Math.floor(exported.verified!.durationSeconds * 10));
    await expectSamePicture(
      exported,
      [0, 0, 0].map(() => Math.floor(random() * tenths) / 10),
    );
  },
);
