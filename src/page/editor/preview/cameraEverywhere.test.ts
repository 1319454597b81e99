import { copyFile } from "node:fs/promises";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createStore } from "zustand";
import { portableClipMetadata } from "#core/cloud/project/recipe.ts";
import { silentLogger } from "#core/common/index.ts";
import { ClipStore, ClipVault } from "#core/library/index.ts";
import { ClipMergeMedia, ClipMergeService } from "#core/merge/index.ts";
import { RenderService } from "#core/render/index.ts";
import {
  ffmpeg,
  ffmpegOutput,
  played,
  recordCamera,
  TINY,
  testClip,
  testFolder,
  testLayout,
} from "#core/render/testing/testFootage.ts";
import { withoutCameraTakenOut } from "#core/shell/api/renderOrder.ts";
import type { ClipRecord, ClipUserEdit } from "#model/clip.ts";
import { type CameraUse, effectiveEdit } from "#model/effectiveEdit.ts";
import { DEFAULT_EXPORT_SETTINGS } from "#model/exporting/exportSettings.ts";
import { withVoice } from "#model/exporting/voice.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { cameraInExport } from "#model/layouts/layoutCamera.ts";
import { recipeSchema } from "#simulators/service/renders/renderFarm.ts";
import { cameraOfDocument, removeWebcamElement } from "../model/camera.ts";
import type { EditOperation } from "../model/document.ts";
import { dragElementEdge } from "../model/elements.ts";
import { setPlayheadOutput } from "../model/playhead.ts";
import { createEditorState, toUserEdit } from "../model/savedEdit.ts";
import { Playback } from "./playback.ts";
import type { SegmentProxies } from "./segmentProxies.ts";

/**
 * The stage, the file and a cloud export's order show the face and let the voice be heard in the same moments, of clips
 * by themselves and merged. Each clip lasts a second; a word tells of each half whether it has them.
 */

const chart = { kind: "chart", rect: { x: 0, y: 0, width: 1, height: 1 } } as const;
const box = { kind: "webcam", rect: { x: 0.5, y: 0.5, width: 0.5, height: 0.5 } } as const;
const LAYOUTS = [
  { ...testLayout("square", [chart, box]), id: "with a box" },
  { ...testLayout("square", [chart]), id: "without a box" },
];

const CLIPS: [layoutId: string | undefined, camera: string, expected: string][] = [
  [undefined, "untouched", "voice voice"],
  [undefined, "shown", "both both"],
  [undefined, "shortened", "both none"],
  [undefined, "taken out", "voice voice"],
  ["with a box", "untouched", "both both"],
  ["with a box", "shown", "both both"],
  ["with a box", "shortened", "both none"],
  ["with a box", "taken out", "none none"],
  ["without a box", "untouched", "none none"],
  ["without a box", "shown", "none none"],
  ["without a box", "shortened", "none none"],
  ["without a box", "taken out", "none none"],
];

/** The videos of the stage, which never load. */
const video = { dataset: {}, paused: true, readyState: 0, HAVE_METADATA: 1 };
beforeEach(() => {
  vi.stubGlobal("window", globalThis);
  vi.stubGlobal("document", { createElement: () => Object.assign(new EventTarget(), video) });
});

let folder: Awaited<ReturnType<typeof testFolder>>;
let render: RenderService;
let store: ClipStore;
let merges: ClipMergeService;
const clips: ClipRecord[] = [];

beforeAll(async () => {
  folder = await testFolder();
  const at = (name: string) => join(folder.path, name);
  render = new RenderService({ tempRoot: at("temp"), thumbnailRoot: at("stills") });
  store = new ClipStore(at("library.json"), { logger: silentLogger });
  await store.load();
  merges = new ClipMergeService({
    store,
    clipVault: new ClipVault(at("clips")),
    media: new ClipMergeMedia(render),
    ensureFootage: async (clip) => clip,
    inRoom: (_clips, _directory, signal, work) => work(signal),
    thumbnail: async () => undefined,
    getLayout,
    signalOf: () => new AbortController().signal,
    sendEvent: () => {},
  });
  await ffmpeg("-f", "lavfi", "-i", "color=black:s=160x90:r=10:d=1", "-pix_fmt", "yuv420p", at("screen.mp4"));
  await recordCamera(at("camera.webm"), 1);
  for (const [index, [selectedLayoutId, camera]] of CLIPS.entries()) {
    const rawPath = at(`${index}.mp4`);
    await copyFile(at("screen.mp4"), rawPath);
    const lane = { startSeconds: 0, endSeconds: camera === "shown" ? 1 : 0.5 };
    const webcam = camera === "taken out" ? undefined : lane;
    const edit =
      camera === "untouched" ? undefined : { ...TINY, selectedLayoutId, webcam, updatedAt: "2026" };
    const facts = { webcamPath: at("camera.webm"), webcamHasAudio: true, layoutId: selectedLayoutId };
    const clip = testClip([], [played(0, 1)], { ...facts, id: `clip-${index}`, rawPath }, edit);
    clips.push({ ...clip, durationSeconds: 1, recordedSize: { width: 160, height: 90 } });
    await store.upsertClip(clips.at(-1)!);
  }
});
afterAll(() => folder.remove());

const getLayout = (id: string | undefined): ClipLayout | undefined => LAYOUTS.find((each) => each.id === id);

const halvesOf = ({ durationSeconds }: ClipRecord) =>
  Array.from({ length: Math.round(durationSeconds) * 2 }, (_, half) => half / 2 + 0.25);
const word = (seen: boolean, heard: boolean) => (seen ? (heard ? "both" : "face") : heard ? "voice" : "none");

function told(clip: ClipRecord, { seen, heard }: CameraUse): string {
  const isIn = (stretches: CameraUse["seen"], second: number) =>
    stretches.some(({ start, end }) => start <= second && second < end);
  return halvesOf(clip)
    .map((second) => word(isIn(seen, second), isIn(heard, second)))
    .join(" ");
}

/** What the playback shows and plays of the camera at each moment. */
function onStage(clip: ClipRecord): string {
  const opened = createEditorState(clip, LAYOUTS);
  const host = { state: opened, clip, layout: getLayout(opened.selectedLayoutId), seek: () => {} };
  const proxies = { store: createStore(() => ({ proxies: {} })) } as SegmentProxies;
  const playback = new Playback(host, proxies, "linux");
  const follow = vi.spyOn(playback.camera, "follow");
  return halvesOf(clip)
    .map((second) => {
      host.state = setPlayheadOutput(opened, second);
      playback.follow();
      const { seen = false, heard = false } = follow.mock.lastCall![0] ?? {};
      return word(seen, heard);
    })
    .join(" ");
}

/** As the service reads the order. */
function inOrder(clip: ClipRecord): string {
  const { template } = clip;
  const settings = DEFAULT_EXPORT_SETTINGS;
  const order = { clip, template, layout: getLayout(effectiveEdit(clip).layoutId), settings };
  const { layout } = withoutCameraTakenOut({ ...order, outputPath: "" });
  const portable = { ...portableClipMetadata(clip, template, layout), webcamPath: "input:camera" };
  const recipe = recipeSchema.parse({ clip: portable, template, layout, settings });
  return told(clip, cameraInExport(recipe.clip, effectiveEdit(recipe.clip).camera, recipe.layout));
}

/** The camera is white and has a tone, everything else is black and silent. */
async function inFile(clip: ClipRecord): Promise<string> {
  const layout = getLayout(effectiveEdit(clip).layoutId);
  const path = join(folder.path, "export.mp4");
  const settings = { quality: "fast", resolution: 1080, includeCameraAudio: true } as const;
  await (layout
    ? render.renderClipWithLayout(clip, layout, path, undefined, settings)
    : render.renderClip(clip, clip.template, path, undefined, settings));
  const pixels = ["-vf", "fps=4,scale=32:32:flags=area", "-f", "rawvideo", "-pix_fmt", "gray"];
  const samples = ["-ac", "1", "-ar", "1000", "-f", "s8"];
  const [picture, sound] = await Promise.all([
    ffmpegOutput("-i", path, ...pixels),
    ffmpegOutput("-i", path, ...samples).catch(() => Buffer.alloc(0)),
  ]);
  return halvesOf(clip)
    .map((second) => {
      const frame = picture.subarray(second * 4 * 1024, (second * 4 + 1) * 1024);
      const heard = sound.subarray((second - 0.05) * 1000, (second + 0.05) * 1000);
      return word(
        frame.some((grey) => grey > 200),
        heard.some((sample) => sample > 3 && sample < 253),
      );
    })
    .join(" ");
}

const everywhere = async (clip: ClipRecord) => ({
  stage: onStage(clip),
  order: inOrder(clip),
  file: await inFile(clip),
});
const same = (expected: string) => ({ stage: expected, order: expected, file: expected });

test.each(CLIPS.map(([layout = "no layout", ...clip], index) => [layout, ...clip, index] as const))(
  "by itself, in a layout: %s, the camera %s: %s",
  async (_, _camera, expected, index) => {
    const clip = clips[index]!;
    // Without a layout the editor shows the camera of an untouched clip, and saves that as an edit before it exports the clip.
    const stage = index === 0 ? "both both" : expected;
    expect(await everywhere(clip)).toEqual({ ...same(expected), stage });
    expect(onStage({ ...clip, autoEdit: withVoice(clip, false) })).not.toMatch(/voice|both/);
  },
);

test.each([
  [7, "voice voice"],
  [11, "none none"],
])("by itself, when only the microphone has recorded, as clip %i: %s", async (index, expected) => {
  const clip = { ...clips[index]!, filmed: [] };
  expect([onStage(clip), await inFile(clip)]).toEqual([expected, expected]);
});

async function merge(ids: string[]): Promise<ClipRecord> {
  const { clipId } = await merges.merge(ids);
  await merges.settled();
  return store.getClip(clipId)!;
}

/** As the editor saves it. */
function edited(clip: ClipRecord, operation: EditOperation): ClipRecord {
  const { state } = operation(createEditorState(clip, LAYOUTS));
  const userEdit = toUserEdit(state) as ClipUserEdit;
  return { ...clip, userEdit: { ...userEdit, webcam: userEdit.webcam ?? cameraOfDocument(state) } };
}

/** Each clip is in one of them, and each way to use a camera in all. The first one's layout is that of the merged clip. */
test.each([
  ["with a box", [4, 3, 6, 7, 5]],
  ["without a box", [8, 9, 10, 11, 0]],
  ["no layout", [2, 7, 1, 3]],
])(
  "merged, in a layout: %s",
  async (layout, order) => {
    const ofEach = order.map((index) => CLIPS[index]![2]).join(" ");
    const expected = layout === "without a box" ? ofEach.replaceAll(/\w+/g, "none") : ofEach;
    const merged = await merge(order.map((index) => `clip-${index}`));
    expect(await everywhere(merged)).toEqual(same(expected));

    const facesOut = edited(merged, removeWebcamElement);
    const isInLayout = layout !== "no layout";
    const voices = expected.replaceAll("both", "voice");
    const silence = expected.replaceAll(/\w+/g, "none");
    expect([onStage(facesOut), inOrder(facesOut)]).toEqual(Array(2).fill(isInLayout ? silence : voices));
    if (isInLayout) return;

    expect(await inFile(facesOut)).toBe(voices);
    const shortened = edited(merged, (state) => dragElementEdge(state, "element-webcam", "end", 2.5));
    await store.upsertClip(shortened);
    const again = await merge([merged.id, "clip-1"]);
    const half = expected.split(" ").map((each, index) => (index < 5 ? each : "none"));
    expect(await everywhere(again)).toEqual(same(`${half.join(" ")} both both`));
  },
  300_000,
);
