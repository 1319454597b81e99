/*
 * Tests the editor in the real window, from playback and editing by pointer or keyboard to saving,
 * damaged footage and restarts. The recordings and the library are written once before the
 * application starts; after that the tests act on the page and compare what it shows with the edit
 * that was stored. Application, page and library are shared, and several tests go on from the
 * edits of earlier ones, so their order is part of the setup. The tables of steps depend on this
 * most: each row starts from the result of the row above.
 */
import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { recordFragments } from "#core/render/testing/testFootage.ts";
import type { ClipRecord, ClipUserEdit } from "#model/clip.ts";
import { DEFAULT_TEXT_STYLE } from "#page/editor/model/limits.ts";
import { createEditorState, toUserEdit } from "#page/editor/model/savedEdit.ts";
import { segment } from "#page/editor/testing/plannedClip.ts";
import { ask } from "../driver/bridge.ts";
import { clipFolder, clipsOnDisk, editableClip, ffmpeg, writeLibrary } from "../driver/clips.ts";
import {
  boxOf,
  enterWorkspace,
  openInEditor,
  pictureAt,
  pressAt,
  savedEdit,
  spotIn,
  storedClip,
} from "../driver/editor.ts";
import { ELECTRON } from "../driver/electron.ts";
import {
  accessibilityFaults,
  type DrivenApplication,
  type DrivenWindow,
  startApplication,
  waitUntil,
} from "../driver/index.ts";

const home = mkdtempSync(join(tmpdir(), "velmora-editor-"));
/**
 * 10 s at 1x and 10 s at 2x: 20 s of footage are kept, which play in 10 + 5 = 15 s.
 */
const PLAN = [segment(0, 10), segment(20, 30, 2)];
const played = editableClip(home, "NQ", 40, PLAN);
const edited = editableClip(home, "ES", 40, PLAN);
/**
 * The middle segment keeps 36 s. At 24x it plays in 1.5 s, so the whole then lasts 1 + 1.5 + 1 =
 * 3.5 s.
 */
const fast = editableClip(home, "CL", 40, [segment(0, 1), segment(2, 38), segment(39, 40)]);
const broken = editableClip(home, "GC", 40, PLAN);
const keyed = editableClip(home, "YM", 40, PLAN);
/**
 * The exit lies 0.1 s before the end, where its name has the least room.
 */
const crowded = editableClip(home, "SI", 40, PLAN, {
  markers: [{ id: "out", type: "exit", offsetSeconds: 39.9, label: "Exit" }],
});
/**
 * Without a result and without an exit, the trade counts as still open.
 */
const held = editableClip(home, "HG", 40, PLAN, {
  pnl: undefined,
  pnlTimeline: [{ atSeconds: 20, pnl: 40, unit: "USD" }],
});
const damaged = editableClip(home, "ZN", 40, [segment(0, 40)], { rawPath: undefined });
/**
 * The middle segment runs at 4x, which is too fast for the camera to be heard; those around it run
 * at 1x.
 */
const spoken = editableClip(home, "ZB", 40, [segment(0, 2), segment(10, 18, 4), segment(30, 32)]);
const VIDEO_LANE = ".ce-lane[data-kind=video]";

let application: DrivenApplication;
let page: DrivenWindow;

/**
 * Also used after a restart: it replaces both the application and the page that all helpers below
 * work with.
 */
async function start(): Promise<void> {
  application = await startApplication({ home });
  page = await enterWorkspace(application);
}

beforeAll(async () => {
  // The options are joined to the arguments before these are split at blanks, so they have to
  // begin with one. The path is passed apart and is never split.
  const film = (path: string, options = "") =>
    ffmpeg(...`-f lavfi -i testsrc=s=160x90:r=30:d=40 -pix_fmt yuv420p -g 30${options}`.split(" "), path);
  // As heavy as real footage, which is not read in one piece.
  film(played.rawPath!, " -b:v 8M -maxrate 8M -bufsize 8M -x264-params filler=1");
  film(edited.rawPath!);
  // One camera file in this clip's folder serves three clips. It is made by the copying below, so
  // edited's own recording has to exist first.
  edited.webcamPath = join(clipFolder(home, edited.id), "camera.mp4");
  keyed.webcamPath = edited.webcamPath;
  Object.assign(spoken, { webcamPath: edited.webcamPath, webcamHasAudio: true });
  for (const path of [edited.webcamPath, fast.rawPath!, keyed.rawPath!, spoken.rawPath!])
    copyFileSync(edited.rawPath!, path);
  writeFileSync(broken.rawPath!, "not a video");
  for (const { rawPath } of [crowded, held]) copyFileSync(edited.rawPath!, rawPath!);
  // Caption 1 starts at 0 and caption 50 at 4.9 s, and all end at 6, so they overlap in a single
  // row.
  const elements = Array.from({ length: 50 }, (_, index) => ({
    kind: "text" as const,
    id: `caption-${index}`,
    trackId: "row",
    startSeconds: index / 10,
    endSeconds: 6,
    content: `Caption ${index + 1}`,
    style: DEFAULT_TEXT_STYLE,
    position: { x: 0.5, y: 0.5 },
  }));
  const tracks = [{ id: "row", kind: "element" as const, name: "Row 1" }];
  crowded.userEdit = toUserEdit({ ...createEditorState(crowded), tracks, elements });
  const video = `-i ${edited.rawPath} -c copy`.split(" ");
  // Fragments of 2 s are recorded in place of one file. Removing numbers 4 to 8 loses seconds 8 to
  // 18, a quarter of the 40 s, while the clip's record still lists them.
  damaged.segments = await recordFragments(join(clipFolder(home, damaged.id), "segments"), video, 2);
  for (const { path } of damaged.segments.slice(4, 9)) rmSync(path);
  // Comes after every change to the clips, since later ones would not reach the file that the
  // application reads.
  writeLibrary(home, [crowded, held, played, edited, fast, broken, keyed, damaged, spoken]);
  await start();
});
afterAll(async () => {
  await application?.quit();
  await removeFolder(home);
});

const click = (name: string | RegExp, role = "button", nth = 0) => page.click({ role, name, nth });
const keys = async (...strokes: string[]) => {
  for (const stroke of strokes) await page.press(stroke);
};
/**
 * Places are given as shares of an element's width and height, and both are looked up before the
 * drag begins to move anything.
 */
const dragIn = async (from: string, at: [number, number], to: string, end: [number, number]) =>
  page.drag(await spotIn(page, from, ...at), await spotIn(page, to, ...end));
const chooseLast = async (menu: RegExp) => {
  await click(menu);
  // Without this wait, End and Enter could be pressed before the menu has the keyboard, and End
  // would move the playhead instead.
  await page.waitFor("the menu", () => document.activeElement?.ariaChecked === "true");
  await keys("End", "Enter");
};
const setSpeed = async (label: string) => {
  await click(/^SPEED/);
  await click(label, "menuitemradio");
};

/** Presses Play, and tells what the visible video showed at each frame until it stopped by itself. */
const playThrough = () =>
  page.evaluate(async () => {
    const frames: { proxy: boolean; seconds: number; rate: number }[] = [];
    const button = document.querySelector<HTMLElement>("[aria-label=Play]")!;
    button.click();
    const giveUpAt = performance.now() + 90_000;
    // The same button is called Pause while the clip plays, so its name tells when playing has
    // ended. The first look comes a frame after the press, which gives the name time to change,
    // and the limit of 90 s ends a playback that never stops.
    do {
      await new Promise(requestAnimationFrame);
      const video = document.querySelector<HTMLVideoElement>(".ce-video[data-active=true]")!;
      frames.push({
        proxy: video.src.includes("proxy"),
        seconds: video.currentTime,
        rate: video.playbackRate,
      });
    } while (button.ariaLabel === "Pause" && performance.now() < giveUpAt);
    return frames;
  });

test("the cut plays at its speeds and never shows what was cut; Play at the end starts again", async () => {
  await openInEditor(page, played);
  await page.waitForText("2 segments · 0:20.0 kept, 0:20.0 cut out · exports as 0:15.0");
  await keys("End", "ArrowLeft");
  // One step back from the end. At 2x, 0.1 s of the video covers 0.2 s of footage, hence 29.8 and
  // not 29.9.
  await pictureAt(page, 29.8);
  await keys("End");
  const frames = await playThrough();
  // Leaves a second free at both edges of the cut from 10 to 20, so a picture right at the border
  // is no failure.
  expect(frames.filter(({ seconds }) => seconds > 11 && seconds < 19)).toEqual([]);
  // Groups the frames by 5 s of footage and their speed: second 27.3 at 2x becomes "25 at 2x".
  const shown = new Set(frames.map(({ seconds, rate }) => `${Math.floor(seconds / 5) * 5} at ${rate}x`));
  expect([...shown]).toEqual(expect.arrayContaining(["0 at 1x", "5 at 1x", "20 at 2x", "25 at 2x"]));
  await page.waitForText("0:15.0 / 0:15.0");
  // Looking and playing alone must not create an edit.
  expect((await storedClip(page, played)).userEdit).toBeUndefined();
});

test("the camera is heard as the export has it: where it plays no faster than 2x", async () => {
  await openInEditor(page, spoken);
  // Catches the camera's element when it is first played, wherever the page keeps it, so this has
  // to be in place before Play is pressed.
  await page.evaluate(() => {
    const { play } = HTMLMediaElement.prototype;
    HTMLMediaElement.prototype.play = function () {
      if (this.src.includes("camera")) Object.assign(window, { camera: this });
      return play.call(this);
    };
  });
  const heard = await page.evaluate(async () => {
    const seconds = { heard: [] as number[], silent: [] as number[] };
    const button = document.querySelector<HTMLElement>("[aria-label=Play]")!;
    button.click();
    do {
      await new Promise(requestAnimationFrame);
      const { camera } = window as unknown as { camera?: HTMLVideoElement };
      // During a seek, currentTime already names the target although nothing has been heard from
      // there, so such frames are left out.
      if (camera && !camera.seeking) seconds[camera.muted ? "silent" : "heard"].push(camera.currentTime);
    } while (button.ariaLabel === "Pause");
    return seconds;
  });
  const isIn = (from: number, to: number) => (second: number) => second > from && second < to;
  expect([heard.heard.some(isIn(0, 2)), heard.heard.some(isIn(30, 32))]).toEqual([true, true]);
  // Asks for silent samples as well, because a camera that did not run there at all would also
  // never be heard.
  expect([heard.heard.some(isIn(11, 17)), heard.silent.some(isIn(11, 17))]).toEqual([false, true]);
});

test("a list of 50 elements, of which only those in sight are drawn, scrolls and is tabbed through", async () => {
  await openInEditor(page, crowded);
  // The line break after the text keeps "Caption 1" from being found in "Caption 10".
  const listed = (text: string) =>
    page.waitFor(text, `document.querySelector(".ce-elements").innerText.includes("${text}\\n")`);
  await page.evaluate(`document.querySelector(".ce-panel-body").scrollTo(0, 1e6)`);
  await listed("Caption 50");
  await page.evaluate(`document.querySelector(".ce-panel-body").scrollTo(0, 0)`);
  await listed("Caption 1");

  await page.evaluate(`document.querySelector(".ce-elements button").focus()`);
  const visited = new Set<string | undefined>();
  // Each element has three buttons.
  for (let stop = 0; stop < 150; stop++) {
    visited.add(
      await page.evaluate(async () => {
        // Two frames let the list draw what the last Tab scrolled into sight before the focus is
        // read.
        for (const _ of [1, 2]) await new Promise(requestAnimationFrame);
        return document.activeElement!.closest("li")?.querySelector("strong")?.textContent;
      }),
    );
    await keys("Tab");
  }
  // A Set keeps the order of first visits, so this proves the order as well as completeness. A
  // focus outside the list would add undefined and fail.
  expect([...visited]).toEqual(Array.from({ length: 50 }, (_, index) => `Caption ${index + 1}`));
});

test("the name of a long trade's exit is not cut off at the end of the recording", async () => {
  await openInEditor(page, crowded);
  await click("Source timeline");
  const [band, name] = await Promise.all([boxOf(page, ".ce-band"), boxOf(page, ".ce-chip > span")]);
  expect(name.x + name.width).toBeLessThanOrEqual(band.x + band.width);
});

test("a position that was still open when its recording ended has no exit among its moments", async () => {
  await openInEditor(page, held);
  await click("Source timeline");
  await click("Information", "tab");
  const moments = (selector: string) =>
    page.evaluate(`Array.from(document.querySelectorAll("${selector}"), (moment) => moment.innerText)`);
  // The same moment is found twice, once on the timeline and once in the list of events; an exit
  // in either would make the array longer.
  expect(await moments(".ce-chip, .ce-events .vl-truncate")).toEqual(["Entry", "Entry"]);
});

test("a caption reads the trade's facts on the stage, and is saved exactly once", async () => {
  await openInEditor(page, edited);
  // Stills that are still being made update clips, too.
  const isSave = `type === "clip-updated" && payload.userEdit`;
  await page.evaluate(`window.saves = 0; velmora.onEvent(({ type, payload }) => ${isSave} && saves++)`);
  await click(/^Text/);
  await click("OK");
  await page.waitForText("Type the text before adding the element.");
  await click("{symbol}");
  await page.type(" {pnl}");
  expect(await accessibilityFaults(page)).toEqual([]);
  await click("OK");
  expect(await page.evaluate(`document.querySelector(".ce-stage").innerText`)).toBe("ES +$12.50");
  expect((await savedEdit(page, edited)).overlays).toMatchObject([{ text: "{symbol} {pnl}", endSeconds: 3 }]);
  // Gives a second, needless save the time to arrive before the saves are counted.
  await new Promise((resolve) => setTimeout(resolve, 1600));
  expect(await page.evaluate("saves")).toBe(1);
  expect(await accessibilityFaults(page)).toEqual([]);
});

/**
 * Writes a cut as "0-10@1 20-30@2". Rounding to whole seconds forgives the fraction that a pointer
 * placed by pixels is off.
 */
const cut = ({ segments }: ClipUserEdit) =>
  segments.map(({ start, end, speed }) => `${Math.round(start)}-${Math.round(end)}@${speed}`).join(" ");
const rounded = (...values: number[]) => values.map((value) => Math.round(value * 10) / 10);
/**
 * In seconds of the recording. When only 0 to 10 is left, the lane's 0.4 is second 4, and a bar of
 * 4 s whose middle is dragged to 0.5 covers 3 to 7.
 */
const captionRange = ({ overlays: [first] }: ClipUserEdit) =>
  [first!.startSeconds, first!.endSeconds].map(Math.round);
/**
 * Rows from top to bottom with the kinds of their elements, so an empty row ends in its colon:
 * "Row 1:text Row 2:".
 */
const rowsOf = ({ tracks, elements }: ClipUserEdit) =>
  tracks!
    .map(
      ({ id, name }) =>
        `${name}:${elements!.filter(({ trackId }) => trackId === id).map(({ kind }) => kind)}`,
    )
    .join(" ");
/**
 * Flattens the frames of all regions into one list of x, y, width and height, which is empty when
 * there is no region.
 */
const regionOf = ({ elements }: ClipUserEdit) =>
  elements!.flatMap((element) => (element.kind === "region" ? rounded(...Object.values(element.frame)) : []));

type Step = [
  name: string,
  act: () => Promise<unknown>,
  read: (edit: ClipUserEdit & Pick<ClipRecord, "template">) => unknown,
  expected: unknown,
];

/** The saved edit with its strategy. */
async function editOf(clip: ClipRecord) {
  // Saves at once instead of waiting for the editor to do it. The strategy is stored on the clip,
  // not in its edit, and is added here; the time of saving is blanked, as it would make equal
  // edits differ.
  await keys("Control+s");
  const edit = await savedEdit(page, clip);
  return { ...edit, template: (await storedClip(page, clip)).template, updatedAt: "" };
}

/**
 * Saves before and after the action, then compares whole edits: a single undo has to restore
 * everything and a single redo to bring it all back. An action that left two steps in the history
 * would fail at the undo. The redo also leaves the clip ready for the next row.
 */
const isOneStep =
  (clip: ClipRecord) =>
  async (...[, act, read, expected]: Step) => {
    const stored = () => editOf(clip);
    const before = await stored();
    await act();
    const after = await stored();
    expect(read(after)).toEqual(expected);
    await keys("Control+z");
    expect(await stored()).toEqual(before);
    await keys("Control+Shift+z");
    expect(await stored()).toEqual(after);
  };

// Each expected value builds on all rows before it, so a row that is moved, removed or run alone
// changes what the later ones find.
test.each<Step>([
  [
    "S splits at the playhead, and ⌘M merges nothing",
    () => keys("Shift+ArrowRight", "s", "Home", "Meta+m"),
    cut,
    "0-1@1 1-10@1 20-30@2",
  ],
  ["M merges", () => keys("Home", "m"), cut, "0-10@1 20-30@2"],
  [
    "the split tool",
    () => keys("c").then(() => pressAt(page, VIDEO_LANE, 1 / 3)),
    cut,
    "0-5@1 5-10@1 20-30@2",
  ],
  [
    "the merge button",
    async () => {
      // The split tool is still active from the row before, where a press at a third of the 15 s
      // cut at second 5. With the cursor back, the press at 0.1 selects 0 to 5, which is merged
      // with 5 to 10.
      await click(/^Cursor/);
      await pressAt(page, VIDEO_LANE, 0.1);
      await click(/^Merge/);
    },
    cut,
    "0-10@1 20-30@2",
  ],
  [
    "a speed from the menu, which stays open while another segment is selected",
    async () => {
      // The menu is opened first and the selection then goes to the second segment and back to the
      // first. Only the first may become 2x, which shows that the open menu follows the selection.
      await click(/^SPEED/);
      await pressAt(page, VIDEO_LANE, 0.9);
      await pressAt(page, VIDEO_LANE, 0.1);
      await click("2x", "menuitemradio");
    },
    cut,
    "0-10@2 20-30@2",
  ],
  [
    "a speed typed with a comma and an Arabic digit; keys do not act behind its dialog",
    async () => {
      await click(/^SPEED/);
      await click("Custom…", "menuitem");
      await page.type("0,٥");
      // Tab leaves the text field, where Delete and s would merely edit text. Neither may delete
      // or split a segment behind the dialog; Shift+Tab then returns to the field, and Enter
      // confirms 0.5.
      await keys("Tab", "Delete", "s", "Shift+Tab", "Enter");
    },
    cut,
    "0-10@0.5 20-30@2",
  ],
  ["Delete takes the segment under the playhead", () => keys("Escape", "End", "Delete"), cut, "0-10@0.5"],
  [
    "a bar's edge",
    () => dragIn(".ce-bar[data-kind=text] i:last-child", [0.9, 0.5], VIDEO_LANE, [0.4, 0.5]),
    captionRange,
    [0, 4],
  ],
  ["a new row", () => click("Row"), rowsOf, "Camera:webcam Video: Row 1:text Row 2:"],
  [
    "a bar to another time and row",
    () => dragIn(".ce-bar[data-kind=text]", [0.5, 0.5], ".ce-lane:nth-child(4)", [0.5, 0.5]),
    (edit) => [captionRange(edit), rowsOf(edit)],
    [[3, 7], "Camera:webcam Video: Row 1: Row 2:text"],
  ],
  [
    "a row moved up",
    () => click("Move this row up", "button", 1),
    rowsOf,
    "Camera:webcam Video: Row 2:text Row 1:",
  ],
  [
    "a caption to the stage's edge",
    () => pressAt(page, ".ce-rail").then(() => dragIn(".ce-caption", [0.5, 0.5], ".ce-stage", [0.99, 0.2])),
    ({ overlays: [first] }) => rounded(first!.x!, first!.y!),
    [1, 0.2],
  ],
  [
    "a caption back from the stage's edge, at once",
    () => dragIn(".ce-caption", [0.5, 0.5], ".ce-stage", [0.7, 0.2]),
    ({ overlays: [first] }) => rounded(first!.x!, first!.y!),
    [0.7, 0.2],
  ],
  [
    "a pinned region",
    () => click(/^Region Pin/).then(() => dragIn(".ce-stage", [0.6, 0.6], ".ce-stage", [0.4, 0.4])),
    regionOf,
    [0.4, 0.4, 0.2, 0.2],
  ],
  [
    "a pinned region's corner, which keeps its proportions,",
    () =>
      pressAt(page, ".ce-region").then(() => dragIn(".ce-handle--se", [0.5, 0.5], ".ce-stage", [0.9, 0.8])),
    regionOf,
    [0.4, 0.4, 0.5, 0.5],
  ],
  [
    "a pinned region's body, held at the stage's edge,",
    () => dragIn(".ce-region", [0.5, 0.5], ".ce-stage", [0.99, 0.65]),
    regionOf,
    [0.5, 0.4, 0.5, 0.5],
  ],
  [
    "Backspace takes the selected element, and nothing more while it is held",
    () => page.hold("Backspace", 3),
    regionOf,
    [],
  ],
  [
    "the camera on the stage",
    () => dragIn(".ce-camera", [0.5, 0.5], ".ce-stage", [0.01, 0.99]),
    ({ webcam }) => rounded(webcam!.placement!.frame.x, webcam!.placement!.frame.y),
    [0, 0.8],
  ],
  ["the camera's lane removed", () => click("Remove the webcam lane"), ({ webcam }) => webcam, undefined],
  [
    "the camera's lane added",
    () => click(/^Webcam feed The/),
    ({ webcam }) => webcam,
    { startSeconds: 0, endSeconds: 40 },
  ],
  [
    "a typed number, whose field has undo for itself",
    async () => {
      // The field counts in hundredths of the stage, so 9 is stored as 0.09. The first undo and
      // redo are pressed inside the field and change its text. After the press elsewhere, two more
      // undos must still leave 0.09, and the one in isOneStep has to reach the state before the
      // field was touched.
      await page.fill({ role: "spinbutton", name: /^X/ }, "9");
      await keys("Control+z");
      expect(await page.evaluate("document.activeElement.value")).not.toBe("9");
      await keys("Control+Shift+z");
      await pressAt(page, ".ce-summary");
      await keys("Control+z", "Control+z");
    },
    ({ webcam }) => webcam!.placement!.frame.x,
    0.09,
  ],
  [
    "a drag along a slider",
    async () => {
      await page.evaluate(`document.querySelector(".ce-panel .vl-range").focus()`);
      // The drag passes through many values on its way to 0, yet has to be taken back by one undo.
      await dragIn(".ce-panel .vl-range", [0.98, 0.5], ".ce-panel .vl-range", [0, 0.5]);
    },
    ({ webcam }) => webcam!.placement!.cornerRadius,
    0,
  ],
  ["a shape", () => click("Settings", "tab").then(() => click(/^Portrait/)), ({ aspect }) => aspect, "4:5"],
  [
    "a layout",
    () => chooseLast(/^Layouts/),
    ({ selectedLayoutId }) => selectedLayoutId,
    "builtin-square-post",
  ],
])("%s is one step, undone and redone", isOneStep(edited));

test("a clip opens as it was left, in its strategy, with nothing to undo", async () => {
  // The name travels as an argument because the function runs in the page, where this scope does
  // not exist.
  const chosen = (name: string) =>
    page.waitFor(
      `${name} to be chosen`,
      (wanted: string) =>
        [...document.querySelectorAll(".ce-panel [aria-pressed=true]")].some((choice) =>
          choice.textContent?.startsWith(wanted),
        ),
      name,
    );
  await chosen("Clean chart");
  await click(/^Trade story/);
  await chosen("Trade story");
  const before = await editOf(edited);
  // Opening another clip and coming back loads the document afresh, so its history has to be empty
  // and Control+z without effect.
  await openInEditor(page, played);
  await openInEditor(page, edited);
  expect(await page.evaluate(`document.querySelector("[aria-label=Undo]").disabled`)).toBe(true);
  await keys("Control+z");
  expect(await editOf(edited)).toEqual(before);
  await click("Settings", "tab");
  await chosen("Trade story");
  await click(/^Clean chart/);
});

test("a press on the empty stage keeps the selection, and after one on a tab keys still move the playhead", async () => {
  await openInEditor(page, played);
  const selected = () => page.evaluate(`document.querySelectorAll(".ce-segment[aria-pressed=true]").length`);
  await pressAt(page, VIDEO_LANE, 0.1);
  expect(await selected()).toBe(1);
  // A press beside all elements of the stage could easily clear the selection that was made on the
  // timeline.
  await pressAt(page, ".ce-stage");
  expect(await selected()).toBe(1);
  await click("Settings", "tab");
  await keys("End");
  await page.waitForText("0:15.0 / 0:15.0");
});

/** Goes to a control by the Tab key, and presses these keys there. */
async function keysAt(selector: string, ...strokes: string[]): Promise<void> {
  const reached = () => page.evaluate((wanted: string) => document.activeElement!.matches(wanted), selector);
  await waitUntil(`the Tab key to reach ${selector}`, async () => {
    // Presses Tab up to 30 times per round and stops as soon as the control has the focus.
    // waitUntil starts further rounds, so a control that is drawn late is still reached.
    for (let stop = 0; stop < 30 && !(await reached()); stop++) await keys("Tab");
    return reached();
  });
  await keys(...strokes);
}
const labelled = (label: string) => `[aria-label="${label}"]`;
/**
 * Counts the choices within the first section of whichever tab is open: position 1 is the caption
 * among the elements, but the first shape under Settings.
 */
const choice = (position: number) => `.ce-section:first-child > .ce-choice:nth-of-type(${position})`;
const chooseNext = async (menu: string) => {
  await keysAt(menu, "Enter");
  // As in chooseLast, the arrow key may come only when the checked item has the focus; the next
  // item is then counted from there.
  await page.waitFor("the menu", () => document.activeElement?.ariaChecked === "true");
  await keys("ArrowDown", "Enter");
};

describe("by the keyboard alone", () => {
  // The rows share this one opened clip and build on each other like those of the pointer's table.
  beforeAll(() => openInEditor(page, keyed));

  test.each<Step>([
    [
      "a caption; undo in its dialog takes back the typing alone",
      async () => {
        await keysAt(choice(1), "Enter");
        await page.type("Ho");
        // Undo belongs to the text field here. Whatever it leaves of the typing is then selected
        // and replaced, so the caption ends as "Hi" in any case.
        await keys("Control+z");
        expect(await page.evaluate("document.activeElement.value")).not.toBe("Ho");
        await keys("Control+a");
        await page.type("Hi");
        await keysAt(".vl-dialog .vl-button--primary", "Enter");
      },
      captionRange,
      [0, 3],
    ],
    [
      "a row",
      () => keysAt(".ce-rows--foot button", "Enter"),
      rowsOf,
      "Camera:webcam Video: Row 1:text Row 2:",
    ],
    [
      "a row removed",
      () => keysAt(labelled("Remove this row"), "Enter"),
      rowsOf,
      "Camera:webcam Video: Row 2:",
    ],
    [
      "the camera's lane removed",
      () => keysAt(".ce-bar[data-kind=webcam]", "Enter", "Delete"),
      ({ webcam }) => webcam,
      undefined,
    ],
    ["the camera's lane added", () => keysAt(choice(3), "Enter"), ({ webcam }) => webcam?.endSeconds, 40],
    [
      "a shape",
      () => keysAt("#ce-tab-elements", "ArrowRight").then(() => keysAt(choice(1), "Enter")),
      ({ aspect }) => aspect,
      "9:16",
    ],
    [
      "a layout",
      () => chooseNext("[data-tour=editor-layouts]"),
      ({ selectedLayoutId }) => selectedLayoutId,
      expect.stringMatching(/^builtin/),
    ],
    [
      "a segment that was selected",
      async () => {
        // Enter selects the first segment, and Tab then wanders on to the button. The selection
        // has to survive that journey, or the button would have nothing to delete.
        await keysAt(".ce-segment", "Enter");
        await keysAt(labelled("Delete the selected segment"), "Enter");
      },
      cut,
      "20-30@2",
    ],
  ])("%s is one step, undone and redone", isOneStep(keyed));
});

test("what was written of a caption outlasts Escape and a press beside its dialog", async () => {
  await openInEditor(page, played);
  await keysAt(choice(1), "Enter");
  await click("{symbol}");
  await click("Text colour #32d74b");
  await keys("Escape");
  // Close to the backdrop's edge, where the dialog does not cover it. Neither this press nor
  // Escape may throw away what was written, so the field is read again afterwards.
  await pressAt(page, ".vl-dialog-backdrop", 0.02);
  expect(await page.evaluate(`document.querySelector("[aria-label=Caption]").value`)).toBe("{symbol}");
  await click("Cancel");
  expect(await page.has("Cancel")).toBe(false);
});

test("Auto Edit is offered for reverting until the next edit", async () => {
  await openInEditor(page, played);
  // Splits a second after the start, which makes three segments and gives the undo below something
  // to take back.
  await keys("Shift+ArrowRight", "s");
  await keys("Space");
  await page.waitFor("the clip to play", `document.querySelector("[aria-label=Pause]") !== null`);
  await click("Auto Edit");
  await page.waitFor("the clip to stand still", `document.querySelector("[aria-label=Play]") !== null`);
  // Pressed while the dialog is open, so it must not reach the document: after Cancel there are
  // still 3 segments, and only the next undo makes them 2.
  await keys("Control+z");
  await click("Cancel");
  await page.waitForText("3 segments");
  await keys("Control+z");
  await page.waitForText("2 segments");
  const runAutoEdit = async () => {
    await click("Auto Edit");
    await click(/^Custom/);
    // Pressed with the dialog open, it must not delete a segment; the plan that Revert brings back
    // would then lack one.
    await keys("Delete");
    await page.fill({ role: "spinbutton", name: "Seconds" }, "5");
    // Two buttons bear this name once the dialog is open; the second is the one that starts the
    // edit.
    await click("Auto Edit", "button", 1);
    await page.waitForText("The shortest Auto Edit can make is 10 seconds.");
    await page.fill({ role: "spinbutton", name: "Seconds" }, "10");
    await click("Auto Edit", "button", 1);
    await page.waitForText("Auto Edit · 0:40 → 0:10");
  };
  await runAutoEdit();
  expect((await savedEdit(page, played)).estimatedDurationSeconds).toBeCloseTo(10, 0);
  // Moving the playhead is no edit, so Revert is still offered afterwards.
  await keys("Shift+ArrowRight");
  await click("Revert");
  expect((await savedEdit(page, played)).segments).toEqual(PLAN);

  await runAutoEdit();
  // A real edit ends the offer to revert, but the automatic plan can still be reached by its own
  // button.
  await keys("Delete");
  expect(await page.has("Revert")).toBe(false);
  await click("Go back to the automatic plan");
  expect((await savedEdit(page, played)).segments).toEqual(PLAN);
});

test("a clip that has lost a quarter of its footage is exported as the stage shows it, also after Auto Edit", async () => {
  await openInEditor(page, damaged);
  // The single planned segment from 0 to 40 falls apart around the lost seconds into 0 to 8 and 18
  // to 40, 30 s in all.
  await page.waitForText("2 segments");
  const { verified } = await ask(page, "renderClip", damaged.id, "square", { quality: "fast" });
  expect(verified!.durationSeconds).toBeCloseTo(30, 0);
  await click("Auto Edit");
  await click("Auto Edit", "button", 1);
  await page.waitForText("Auto Edit · 0:40 → ");
  const { segments } = await savedEdit(page, damaged);
  // No segment may overlap the lost seconds 8 to 18; one that ends at 8 or starts at 18 is
  // allowed.
  expect(segments.filter(({ start, end }) => end > 8 && start < 18)).toEqual([]);
  await click("Export");
  await page.waitForText("Export clip");
  await keys("Escape");
});

test("a 24x segment plays from its proxy, also after saves have deleted that twice", async () => {
  // Names that begin with a dot do not count as proxies.
  const proxies = () =>
    readdirSync(join(clipFolder(home, fast.id), "proxy")).filter((name) => !name.startsWith("."));
  const pillReads = (text: string) =>
    page.waitFor(
      text,
      (wanted: string) => document.querySelector(".ce-speed-pill")!.textContent === wanted,
      text,
    );
  await openInEditor(page, fast);
  await keys("Shift+ArrowRight");
  // The 38 s that are kept fill the lane, so 0.04 is about second 1.5 and lies in the middle
  // segment, which begins at 1.
  await pressAt(page, VIDEO_LANE, 0.04);
  await setSpeed("24x");
  await pillReads("24x");
  // Each round saves the edit at 24x, then undoes the speed and saves again, which deletes the
  // proxy that is no longer needed. Redo then asks for a file that is gone, so it has to be made
  // anew, and the second round shows that this works repeatedly.
  for (const _ of [1, 2]) {
    await savedEdit(page, fast);
    await keys("Control+z", "Control+s");
    await waitUntil("the proxy to be deleted", () => proxies().length === 0);
    await savedEdit(page, fast);
    await keys("Control+Shift+z");
    await pillReads("24x");
  }
  await keys("Home");
  // Playing may begin only when the recording is on the stage again, or the first frames would
  // count as proxy.
  await page.waitFor(
    "the recording",
    `!document.querySelector(".ce-video[data-active=true]").src.includes("proxy")`,
  );
  const frames = await playThrough();
  // Outside the proxy only 0 to 1 and 39 to 40 are left, so any border between them, here 20,
  // tells the two apart. The Set then lists the three in the order of their first appearance.
  const files = frames.map(({ proxy, seconds }) => (proxy ? "proxy" : seconds < 20 ? "start" : "end"));
  expect([...new Set(files)]).toEqual(["start", "proxy", "end"]);
  await page.waitForText("0:03.5 / 0:03.5");
});

test("what another computer saves in a folder that both share is in the open editor once the window comes forward", async () => {
  await openInEditor(page, held);
  const writtenAt = new Date().toISOString();
  // Stamped with the present time, so that it is newer than what the library holds. Only the
  // segment from 20 to 30 is kept, which the page has to show as 10 s.
  const userEdit = { ...toUserEdit(createEditorState(held)), segments: [PLAN[1]], updatedAt: writtenAt };
  const clip = { ...held, userEdit };
  const description = { schemaVersion: 1, writtenAt, computer: "computer-laptop", clip };
  writeFileSync(join(clipFolder(home, held.id), "clip.json"), JSON.stringify(description));
  // The file alone is not expected to change the open editor; the window's return to the front is
  // what brings the edit in.
  for (const event of ["blur", "focus"]) await page.evaluate(`dispatchEvent(new Event("${event}"))`);
  await page.waitForText("0:10.0 kept");
});

test("a broken recording and a save that fails say so, and the edit stays", async () => {
  await openInEditor(page, broken);
  await page.waitForText("That file will not play");
  const userData = join(home, "user-data/velmora-clips.jsonl");
  renameSync(userData, `${userData}.kept`);
  // A folder that is not empty now stands where the file belongs, so it can neither be written to
  // nor be replaced by renaming a file over it.
  mkdirSync(join(userData, "in-the-way"), { recursive: true });
  await keys("Delete");
  await page.waitForText("Not saved");
  // While the edit is not saved, Export must open no dialog.
  await click("Export");
  expect(await page.has({ role: "dialog" })).toBe(false);
  await click("Clip library");
  await page.waitForText("Edit of GC not saved");

  rmSync(userData, { recursive: true });
  // The folder has to go before the kept file can return to its name. Opening the clip again must
  // show the edit that could not be saved, and this time it has to reach the disk.
  renameSync(`${userData}.kept`, userData);
  await openInEditor(page, broken);
  await page.waitForText("1 segment · 0:10.0 kept");
  expect(cut(await savedEdit(page, broken))).toBe("20-30@2");
});

test("leaving, closing the window and quitting save first; after a restart every document is the same", async () => {
  const cutOf = async (clip: ClipRecord) => cut((await storedClip(page, clip)).userEdit!);
  // Taken before the restart, for comparison with what the new application loads and saves again.
  const kept = (await storedClip(page, edited)).userEdit;
  await openInEditor(page, played);
  // Leaves the clip while it plays and right after an edit, without an explicit save; opening the
  // next clip has to write it first.
  await keys("Delete", "Space");
  await openInEditor(page, fast);
  expect(await cutOf(played)).toBe("20-30@2");
  await keys("Delete");
  // Closing the window right after the edit has to save it as well; the 24x of the middle segment
  // comes from the earlier test.
  await page.close();
  // With a tray the application outlives its window.
  await (ELECTRON ? application.quit() : application.ended);

  await start();
  expect(await cutOf(fast)).toBe("2-38@24 39-40@1");
  await openInEditor(page, edited);
  // Saving an untouched document must write the same edit again, apart from the time of saving.
  await keys("Control+s");
  expect({ ...(await savedEdit(page, edited)), updatedAt: "" }).toEqual({ ...kept, updatedAt: "" });

  await openInEditor(page, fast);
  await keys("Delete");
  await application.quit();
  // Read from the files, since the application that would otherwise be asked has ended.
  const clips = await clipsOnDisk(home);
  expect(cut(clips.find(({ id }) => id === fast.id)!.userEdit!)).toBe("39-40@1");
});
