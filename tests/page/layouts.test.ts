/*
 * Compares what the real application promises about an export with the file that it writes. Before
 * the tests a synthetic recording is copied to a library of clips, one for each shape with and
 * without a cropped region, and a designed layout is saved through the bridge. The tests share one
 * application and run in order. The first exports the clips, the second exports one of them again
 * with the designed layout and compares pictures, and the third edits that layout in the designer
 * that the second left open.
 */
import { execFileSync } from "node:child_process";
import { copyFileSync, mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import type { ClipRecord, ExportAspect } from "#model/clip.ts";
import type { Rect } from "#model/geometry.ts";
import type { ClipLayout, LayoutElement } from "#model/layouts/layout.ts";
import { segment } from "#page/editor/testing/plannedClip.ts";
import { ask } from "../driver/bridge.ts";
import { editableClip, ffmpeg, probe, writeLibrary } from "../driver/clips.ts";
import { skipGuides } from "../driver/guides.ts";
import { type DrivenApplication, type DrivenWindow, startApplication, waitUntil } from "../driver/index.ts";

const home = mkdtempSync(join(tmpdir(), "velmora-layouts-"));
const TIME = "2026-01-02T10:00:00.000Z";
const SECONDS = 0.4;
/** Neither of its sides comes to an even number of pixels. */
const REGION = { x: 0.1, y: 0.2, width: 0.703, height: 0.617 };

let application: DrivenApplication;
let page: DrivenWindow;
const button = (name: string | RegExp) => ({ role: "button", name });

const SHAPES: Partial<Pick<ClipRecord, "template"> & { aspect: ExportAspect; layout: string }>[] = [
  { template: "clean" },
  { template: "vertical" },
  { template: "story" },
  { template: "square" },
  { aspect: "4:5" },
  { aspect: "original" },
  { layout: "builtin-desktop-chart-focus" },
  { layout: "builtin-mobile-vertical" },
  { layout: "builtin-square-post", aspect: "original" },
];
/**
 * Nine shapes give 18 cases, `T0X` to `T17X`, the even ones without a region. The symbol is how a
 * clip is found later, and its closing X keeps `T1X` from also matching the start of `T13X`.
 */
const CASES = SHAPES.flatMap((shape) => [
  { ...shape, region: undefined },
  { ...shape, region: REGION },
]).map((shape, index) => ({ ...shape, symbol: `T${index}X` }));

/**
 * `recording.mp4` has to exist by now, since each clip gets its own copy of it as its raw file.
 */
function record({ symbol, template = "clean", aspect, layout, region }: (typeof CASES)[number]): ClipRecord {
  const plan = [segment(0, SECONDS)];
  const clip = editableClip(home, symbol, SECONDS, plan, {
    template,
    region,
    recordedSize: { width: 320, height: 180 },
    markers: [{ id: "in", type: "entry", offsetSeconds: 0, label: "Entry" }],
  });
  copyFileSync(join(home, "recording.mp4"), clip.rawPath!);
  const edit = { segments: plan, sourceDurationSeconds: SECONDS, estimatedDurationSeconds: SECONDS };
  const look = { aspect, selectedLayoutId: layout };
  return { ...clip, userEdit: { ...edit, ...look, overlays: [], updatedAt: TIME } };
}

/**
 * The kind doubles as the id, so a second element of the same kind has to bring its own. `look` is
 * spread last and can therefore replace the id and the `z`.
 */
const element = (
  kind: LayoutElement["kind"],
  [x, y, width, height]: number[],
  look: Partial<LayoutElement> = {},
) => ({ id: kind, kind, rect: { x, y, width, height }, z: 1, ...look }) as LayoutElement;

/**
 * Gathers what the designer and the export could draw differently: a narrow crop that cannot fill
 * its wide box under `contain`, alignments, named and hexadecimal colours, and text with an empty
 * line and doubled spaces.
 */
const DESIGN: ClipLayout = {
  id: "design",
  name: "Design",
  aspect: "desktop",
  background: "#203040",
  createdAt: TIME,
  updatedAt: TIME,
  elements: [
    element("chart", [0.05, 0.3, 0.4, 0.6], { z: 0, crop: { x: 0.2, y: 0.1, width: 0.7, height: 0.9 } }),
    element("chart", [0.55, 0, 0.4, 0.25], {
      id: "strip",
      fit: "contain",
      crop: { x: 0.4, y: 0, width: 0.2, height: 1 },
    }),
    element("finalPnl", [0.05, 0.05, 0.1, 0.2], { fontSize: 0.14, bold: true, align: "left" }),
    element("side", [0.5, 0.3, 0.45, 0.2], { fontSize: 0.1, label: "Side", color: "tomato", align: "right" }),
    element("elapsed", [0.5, 0.52, 0.45, 0.1], { fontSize: 0.1, color: "#ffd000" }),
    element("text", [0.5, 0.7, 0.45, 0.2], {
      fontSize: 0.07,
      text: "My trade\n\nof the  \nday",
      background: "#0050ff",
    }),
  ],
};

beforeAll(async () => {
  const picture = ["-f", "lavfi", "-i", `smptebars=s=320x180:r=5:d=${SECONDS}`, "-pix_fmt", "yuv420p"];
  ffmpeg(...picture, "-colorspace", "bt709", join(home, "recording.mp4"));
  // The library has to lie in the home before the application starts and reads it.
  writeLibrary(home, CASES.map(record));
  application = await startApplication({ home });
  page = await application.window("Velmora");
  await page.resize(1180, 780);
  await ask(page, "updateSettings", { exportSettings: { quality: "fast" } });
  await ask(page, "saveLayout", DESIGN);
  await skipGuides(page);
  // The layout was saved behind the page's back, so the page has to load anew. The mark on
  // `window` is lost with the old document, and its absence shows that the new one is there.
  await page.evaluate("window.stale = true; location.reload()");
  await page.waitFor("the page to read the layouts again", "!window.stale");
  await page.click("Continue without an account");
  await page.click(button(/^Clip library/));
});
// Quitting comes first, so that the application no longer uses the folder that is removed. If the
// start failed there is nothing to quit.
afterAll(async () => {
  await application?.quit();
  await removeFolder(home);
});

/** Confirms the open export dialog, and answers the size and the name that it promised. */
async function confirmExport() {
  await page.waitFor("the core's plan", () => document.querySelector(".export-folder code") !== null);
  // Reading and pressing happen in one call, so the promise cannot change or leave the page in
  // between.
  return page.evaluate(() => {
    const told = [".export-frame strong", ".export-file code"].map(
      (part) => document.querySelector(part)?.textContent,
    );
    document.querySelector<HTMLElement>("dialog footer .vl-button--primary")!.click();
    return told;
  });
}

/** The clip's export, once there is one whose name holds this text. */
const exportOf = (symbol: string, text = "") =>
  waitUntil(`the export of ${symbol}`, () =>
    page.evaluate<string | undefined>(
      `velmora.bootstrap().then(({ clips }) => clips.find((clip) => clip.symbol === "${symbol}" && clip.exportPath?.includes("${text}"))?.exportPath)`,
    ),
  );

test("the dialog tells the size and name of the file, for every shape", async () => {
  const promises = [];
  // The next dialog is opened while the export before it runs.
  for (const { symbol } of CASES) {
    // Asked again until it answers true. A first call may just move the focus to the card, and a
    // later one finds the button and presses it.
    await page.waitFor("the export button", pressExport, symbol);
    promises.push(await confirmExport());
  }
  for (const [index, shape] of CASES.entries()) {
    const path = await exportOf(shape.symbol);
    // The probe answers in the form `1920,1080`, the dialog in the form `1920 × 1080`. The soft
    // expectation lets the remaining shapes be checked after one has failed.
    const [size] = probe(path, "-select_streams", "v", "-show_entries", "stream=width,height");
    expect.soft(promises[index], JSON.stringify(shape)).toEqual([size!.replace(",", " × "), basename(path)]);
  }
  const { exportSettings } = (await ask(page, "bootstrap")).settings;
  expect(exportSettings, "clips without a camera do not mute the next").toMatchObject({
    includeCameraAudio: true,
  });
});

/** Runs in the page. A card has its buttons once the focus has reached it. */
function pressExport(symbol: string): boolean {
  const still = document.querySelector<HTMLElement>(`[aria-label="Open the ${symbol} clip"]`);
  still?.scrollIntoView({ block: "center" });
  still?.focus();
  const buttons = still?.closest("article")?.querySelectorAll("button") ?? [];
  const button = [...buttons].find(({ textContent }) => textContent === "Export clip");
  button?.click();
  return Boolean(button);
}

test("the designer shows an exported clip as its next export will look", async () => {
  // The first case with both a layout and a region is `T13X`.
  const { symbol } = CASES.find(({ layout, region }) => layout && region)!;
  await page.click(button("Layouts"));
  await page.click({ role: "combobox", name: "Preview layouts with" });
  await page.click({ role: "option", name: new RegExp(`^${symbol}`) });
  await page.click(button("Edit the Design layout"));
  // From state 2 on, the video has a picture for its current position. Earlier the screenshot
  // could show an empty chart.
  await page.waitFor("the recording", () => document.querySelector("video")!.readyState >= 2);
  await page.press("Escape");
  await page.click(button("Export this clip"));
  await confirmExport();
  // This clip already has an export from the first test, so the layout's name has to be in the
  // path to tell the new file from the old.
  const path = await exportOf(symbol, DESIGN.name);

  const canvas = await page.evaluate(() => {
    // Handles and toasts are drawn over the canvas but are not part of the export. The handles are
    // shown again afterwards, because the next test clicks on them.
    for (const part of document.querySelectorAll<HTMLElement>(".designer-box, .toasts")) part.hidden = true;
    return document.querySelector(".designer-canvas")!.getBoundingClientRect().toJSON() as Rect;
  });
  // The canvas is measured in CSS pixels and cut from the screenshot with the same numbers, which
  // needs one picture pixel for each CSS pixel.
  const designed = coarsely(await page.screenshot(), canvas);
  await page.evaluate(() => {
    for (const part of document.querySelectorAll<HTMLElement>(".designer-box")) part.hidden = false;
  });
  const frame = ffmpeg("-i", path, "-frames:v", "1", "-f", "apng", "-");
  const exported = coarsely(frame, { x: 0, y: 0, width: 1920, height: 1080 });
  const differences = designed.map((value, index) => Math.abs(value - exported[index]!));
  // Window and export may choose different weights of a font; a text in another place or colour differs by far more.
  expect(Math.max(...differences)).toBeLessThan(45);
});

/** The colours of a part of a picture, averaged in 16 × 9 cells. */
function coarsely(picture: Buffer, { x, y, width, height }: Rect): number[] {
  // For a frame of 1920 × 1080 a cell averages 120 × 120 pixels. The answer has 16 × 9 × 3 = 432
  // numbers from 0 to 255, whatever the size of the picture, so two pictures can be compared by
  // index.
  const filter = `crop=${width}:${height}:${x}:${y},scale=16:9:flags=area`;
  const raw = ["-vf", filter, "-pix_fmt", "rgb24", "-f", "rawvideo", "-"];
  return [...execFileSync("ffmpeg", ["-v", "error", "-i", "-", ...raw], { input: picture })];
}

test("remove, nudge three times, undo four times, and the layout is what it was", async () => {
  const saveAndRead = async () => {
    await page.click(button("Save layout"));
    // The bridge is asked only after the page has reported the save, or it could still answer the
    // old elements.
    await page.waitFor("the save", () => !document.body.textContent.includes("Unsaved changes"));
    return (await ask(page, "listLayouts")).find(({ id }) => id === DESIGN.id)!.elements;
  };
  const before = (await ask(page, "listLayouts")).find(({ id }) => id === DESIGN.id)!.elements;
  await page.click(button("Side element"));
  // Backspace removes the side element and the selection passes to the text, which the arrows then
  // move: x from 0.5 by two steps of 0.004 to 0.492, and y from 0.7 by one Shift step of 0.02 to
  // 0.68.
  for (const key of ["Backspace", "ArrowLeft", "ArrowLeft", "Shift+ArrowUp"]) await page.press(key);
  const edited = await saveAndRead();
  expect(edited.map(({ kind }) => kind)).toEqual(["chart", "chart", "finalPnl", "elapsed", "text"]);
  expect(edited.at(-1)!.rect).toMatchObject({ x: 0.492, y: 0.68 });

  // Four keys need four undos, so nudges in a row are not merged into one step.
  for (let step = 0; step < 4; step++) await page.click(button("Undo"));
  expect(await saveAndRead()).toEqual(before);
});
