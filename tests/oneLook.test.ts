/*
 * Follows clips with different histories through the editor's stage, the export dialog, the
 * exported file and the post, and checks that they agree. Size is compared by numbers, the camera
 * by its share of coloured pixels, and the post byte by byte with the export. One service, one
 * desk computer and its page are set up once and shared by all tests. The tests therefore depend
 * on their order: the last one compares a second computer with exports that the first ones made.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { createCanvas, loadImage } from "@napi-rs/canvas";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ClipRecord } from "#model/clip.ts";
import type { Rect } from "#model/geometry.ts";
import { placeWebcam, removeWebcamElement } from "#page/editor/model/camera.ts";
import { createEditorState, toUserEdit } from "#page/editor/model/savedEdit.ts";
import { setAspect } from "#page/editor/model/segments.ts";
import { segment } from "#page/editor/testing/plannedClip.ts";
import { type Service, startService } from "#simulators/service/index.ts";
import { ask } from "./driver/bridge.ts";
import { clipFolder, editableClip, ffmpeg, writeLibrary } from "./driver/clips.ts";
import { giveConsent } from "./driver/cloud.ts";
import { boxOf, openInEditor, storedClip } from "./driver/editor.ts";
import { skipGuides } from "./driver/guides.ts";
import { type DrivenWindow, waitUntil } from "./driver/index.ts";
import { OnlineComputer } from "./driver/onlineComputer.ts";

/** The recordings are blue and the cameras magenta, so that a picture tells how much of it the camera has. */

const LAYOUT = "builtin-mobile-vertical";
/**
 * One clip for each history, and the key under which it is found in `clips`. `MERGED` joins them
 * during the setup.
 */
const NAMES = ["NEW", "EDITED", "BYHAND", "BYITSELF", "PART", "FACELESS", "OTHERWISE"] as const;

let service: Service;
/**
 * Both are undefined until the setup has run, which the cleanup allows for.
 */
let [desk, laptop]: OnlineComputer[] = [];
let page: DrivenWindow;
const clips: Record<string, ClipRecord> = {};

beforeAll(async () => {
  service = await startService();
  [desk, laptop] = [new OnlineComputer(service), new OnlineComputer(service)];
  for (const name of NAMES) {
    const size = { recordedSize: { width: 640, height: 400 } };
    // Six seconds are recorded, of which the segments keep 1 to 3 and 4 to 5, so an export is
    // shorter than its recording.
    const clip = editableClip(desk.home, name, 6, [segment(1, 3), segment(4, 5)], size);
    clip.webcamPath = join(clipFolder(desk.home, clip.id), "camera.mp4");
    ffmpeg("-f", "lavfi", "-i", "color=blue:s=640x400:r=10:d=6", "-pix_fmt", "yuv420p", clip.rawPath!);
    ffmpeg("-f", "lavfi", "-i", "color=magenta:s=320x240:r=10:d=6", "-pix_fmt", "yuv420p", clip.webcamPath);
    clips[name] = clip;
  }
  // One reshaped state serves two clips: `OTHERWISE` gets only the 4:5 shape, `EDITED` also a
  // camera placed by hand.
  const shaped = setAspect(createEditorState(clips.EDITED!), "4:5").state;
  clips.OTHERWISE!.userEdit = toUserEdit(shaped);
  const frame = { x: 0.5, y: 0.6, width: 0.4, height: 0.3 };
  clips.EDITED!.userEdit = toUserEdit(placeWebcam(shaped, { frame, cornerRadius: 0 }, {}).state);
  // As its automatic export has left it.
  clips.BYITSELF!.layoutId = LAYOUT;
  // The camera is taken out but the layout stays selected, so the export has to respect both.
  const faceless = removeWebcamElement(createEditorState(clips.FACELESS!)).state;
  clips.FACELESS!.userEdit = toUserEdit({ ...faceless, selectedLayoutId: LAYOUT });
  // Has to follow all the edits above, since the application finds them in the library when it
  // opens.
  writeLibrary(desk.home, Object.values(clips));
  await desk.open();
  page = desk.page;
  // The second computer gets the same window size later on.
  await page.resize(1680, 1050);
  await skipGuides(page, service.trader);
  await desk.signIn(service.trader);
  await giveConsent(desk, { media_tracks_enabled: true });
  // Gives this clip an export before its test begins, so there a finished export alone proves
  // nothing new.
  await ask(page, "renderClipWithLayout", clips.BYHAND!.id, LAYOUT);
  const { clipId } = await ask(page, "mergeClips", [clips.EDITED!.id, clips.PART!.id]);
  // Answers the clip itself once it is `raw`, and false until then, which keeps the wait going.
  clips.MERGED = await waitUntil("the merge", async () => {
    const merged = await storedClip(page, { id: clipId });
    return merged.status === "raw" && merged;
  });
  // The merged clip is new and gets a symbol of its own, like the others.
  clips.MERGED = (await ask(page, "setClipSymbol", clipId, "MERGED")).clip;
});
// The question marks let the cleanup run even if the setup failed before everything was there.
afterAll(async () => {
  await Promise.all([desk?.remove(), laptop?.remove()]);
  await service?.stop();
});

/** The camera's share of a picture, or of a part of it. */
async function cameraIn(png: Buffer, part?: Rect): Promise<number> {
  const image = await loadImage(png);
  // The part is given in pixels of the picture; without one the whole picture counts.
  const { x, y, width, height } = part ?? { x: 0, y: 0, width: image.width, height: image.height };
  const context = createCanvas(width, height).getContext("2d");
  context.drawImage(image, x, y, width, height, 0, 0, width, height);
  const { data } = context.getImageData(0, 0, width, height);
  let filmed = 0;
  // Four bytes make a pixel, starting with red and green. Magenta has much red and hardly any
  // green; blue fails on red, and white or grey fails on green. The limits leave room for the
  // colour shifts of video encoding.
  for (let at = 0; at < data.length; at += 4) if (data[at]! > 150 && data[at + 1]! < 100) filmed++;
  // With 6000 such pixels in a part of 300 by 200 this gives 6000 / 60,000 = 0.1.
  return filmed / (data.length / 4);
}

/**
 * Half a second in lies within the first kept segment. The frame comes as an animated PNG on
 * standard output, so no file is left behind.
 */
const cameraInFile = ({ exportPath }: ClipRecord) =>
  cameraIn(ffmpeg("-ss", "0.5", "-i", exportPath!, "-frames:v", "1", "-f", "apng", "-"));

async function untilStageShows(page: DrivenWindow, ratio: number, camera: number): Promise<void> {
  // Toasts could lie over the stage in the screenshot and change the count.
  await page.evaluate(`document.querySelector(".toasts")?.style.setProperty("display", "none")`);
  await waitUntil(`a stage of ${ratio} with ${camera} of camera`, async () => {
    const stage = await boxOf(page, ".ce-stage");
    const shown = await cameraIn(await page.screenshot(), stage);
    const found = [stage.width / stage.height, shown];
    // Both may be off by 0.01: for a ratio of 0.8 a stage of 0.805 will do, one of 0.82 will not.
    // The error carries the figures that were found.
    if (Math.abs(found[0]! - ratio) > 0.01 || Math.abs(shown - camera) > 0.01)
      throw new Error(`It is ${found}`);
    return true;
  });
}

/** Opens the export dialog, and answers the size that it promises. */
async function promisedSize(): Promise<string> {
  // Leaves the dialog open, so the caller has to cancel it or export from it.
  await page.click({ role: "button", name: "Export" });
  // Runs in the page. The size is answered only once the file name ends in `.mp4`; until then the
  // result is falsy and the wait goes on.
  const size = () =>
    document.querySelector(".export-file code")?.textContent?.endsWith(".mp4") &&
    document.querySelector(".export-frame strong")!.textContent;
  return (await page.waitFor("the core's plan", size)) as string;
}

// `layout` is the one the export must have gone through, left out where there must be none.
// `edited` tells whether the clip has an edit of its own after the export, and `camera` whether
// the file shows one.
test.each<[string, string, { layout?: string; edited: boolean; camera: boolean }]>([
  ["never edited", "NEW", { edited: true, camera: true }],
  ["edited", "EDITED", { edited: true, camera: true }],
  ["exported through a layout by hand", "BYHAND", { edited: true, camera: true }],
  ["exported through a layout by itself", "BYITSELF", { layout: LAYOUT, edited: false, camera: true }],
  ["whose camera was taken out", "FACELESS", { layout: LAYOUT, edited: true, camera: false }],
  ["merged", "MERGED", { edited: true, camera: true }],
])(
  "a clip %s looks the same on the stage, in the dialog, in its file and in its post",
  async (_, name, look) => {
    const clip = clips[name]!;
    const before = await storedClip(page, clip);
    await openInEditor(page, clip);
    const promised = await promisedSize();
    await page.click({ role: "button", name: "Cancel" });
    await page.click({ role: "button", name: "Clip library" });
    // Opening the editor and cancelling the dialog must leave the clip as it was. Only the
    // recorded size may differ, though it has to be there.
    expect(await storedClip(page, clip), "looking changes nothing").toEqual({
      ...before,
      recordedSize: expect.anything(),
    });

    await openInEditor(page, clip);
    // The promise must hold when the clip is opened a second time.
    expect(await promisedSize()).toBe(promised);
    await page.click({ role: "button", name: "Export clip" });
    const exported = await waitUntil(
      "the export",
      async () => {
        const stored = await storedClip(page, clip);
        // A clip exported before is `ready` from the beginning, so the path has to be a new one
        // too.
        return stored.status === "ready" && stored.exportPath !== before.exportPath && stored;
      },
      90_000,
    );
    const { width, height } = exported.verified!;
    expect(`${width} × ${height}`).toBe(promised);
    expect([exported.lastExport!.layoutId, exported.userEdit !== undefined]).toEqual([
      look.layout ?? null,
      look.edited,
    ]);
    // Measured in the file, and then used as the mark for the stage, so the two are compared with
    // each other and not with a fixed number.
    const camera = await cameraInFile(exported);
    expect(camera > 0.01).toBe(look.camera);
    await untilStageShows(page, width / height, camera);

    await page.click({ role: "button", name: "Post" });
    await page.locate({ role: "button", name: "Posted" }, 90_000);
    const { post, project } = service.state.clips.find(service.trader, clip.id)!;
    // The post must carry the very bytes of the export.
    expect(readFileSync(post!.video.path).equals(readFileSync(exported.exportPath!))).toBe(true);
    // Posting must not have made another export in its place.
    expect((await storedClip(page, clip)).exportPath, "the export that is there").toBe(exported.exportPath);
    expect(project!.recipe).toMatchObject({ template: "clean" });
    expect((project!.recipe as { layout?: { id: string } }).layout?.id).toBe(look.layout);
  },
  240_000,
);

test("a clip that was exported through another layout is posted as the stage shows it", async () => {
  const clip = clips.OTHERWISE!;
  // Leaves an export that does not match the clip's own edit, which has no layout.
  const otherwise = await ask(page, "renderClipWithLayout", clip.id, LAYOUT);
  await openInEditor(page, clip);
  await page.click({ role: "button", name: "Post" });
  await page.locate({ role: "button", name: "Posted" }, 90_000);
  const { exportPath, lastExport } = await storedClip(page, clip);
  // The layout's id turning to null shows that posting made a new export from the edit instead of
  // sending the one at hand.
  expect([otherwise.lastExport!.layoutId, lastExport!.layoutId]).toEqual([LAYOUT, null]);
  const { post } = service.state.clips.find(service.trader, clip.id)!;
  expect(readFileSync(post!.video.path).equals(readFileSync(exportPath!))).toBe(true);
}, 240_000);

test("on another computer the clips look as they do here", async () => {
  await laptop!.open();
  await laptop!.page.resize(1680, 1050);
  await skipGuides(laptop!.page, service.trader);
  await laptop!.signIn(service.trader);
  for (const name of ["EDITED", "BYITSELF"]) {
    // Taken from the first computer, whose exports stem from the tests above; without them there
    // would be no verified size.
    const { verified, exportPath } = await storedClip(page, clips[name]!);
    // The clip has to arrive from the service before it can be opened here.
    await waitUntil("the clip", () => storedClip(laptop!.page, clips[name]!));
    await openInEditor(laptop!.page, clips[name]!);
    // The file lies on the first computer, while the stage compared with it is the second one's.
    const camera = await cameraInFile({ exportPath } as ClipRecord);
    await untilStageShows(laptop!.page, verified!.width / verified!.height, camera);
  }
}, 240_000);
