import { expect, test } from "vitest";
import { asPlaced } from "#core/cloud/project/placedBoxes.ts";
import { portableClipMetadata } from "#core/cloud/project/recipe.ts";
import { planMergedClip } from "#core/merge/mergedClip.ts";
import {
  type ClipRecord,
  type ClipTemplate,
  clipSchema,
  EXPORT_ASPECTS,
  type ExportAspect,
  type RegionElement,
} from "#model/clip.ts";
import { withDrawnBoxes } from "#model/editing/drawnEdit.ts";
import { drawnRegion } from "#model/editing/pinnedRegion.ts";
import { chartIn } from "#model/exporting/chartPlace.ts";
import { type Rect, rectRelativeTo, rectWithin } from "#model/geometry.ts";
import { BUILT_IN_LAYOUTS } from "#model/layouts/builtInLayouts.ts";
import { layoutForClip } from "#model/layouts/layoutCamera.ts";
import { cameraOfDocument, placeWebcam } from "../model/camera.ts";
import type { EditOperation, EditorState } from "../model/document.ts";
import { addRegionElement, setRegionFrame } from "../model/elements.ts";
import { documentsEqual } from "../model/equality.ts";
import { createHistory, editorHistory } from "../model/history.ts";
import { createEditorState, toUserEdit } from "../model/savedEdit.ts";
import { setLayout, setStrategy } from "../model/segments.ts";
import { plannedClip } from "../testing/plannedClip.ts";
import { stageScene } from "./stageScene.ts";

/** What was placed in one picture stays in its place through all others: on the stage, in files, merged and in the cloud. */

const RECORDED = { width: 1920, height: 1200 };
const clip = plannedClip({ webcamPath: "/clips/camera.webm", recordedSize: RECORDED });
const STRATEGIES: ClipTemplate[] = ["clean", "vertical", "story", "square"];
const pictures = STRATEGIES.flatMap((template) =>
  [undefined, ...EXPORT_ASPECTS].map((aspect) => ({ template, aspect })),
);
const layouts = ["desktop", "mobile"].map(
  (shape) => BUILT_IN_LAYOUTS.find(({ aspect }) => aspect === shape)!,
);
type Design = { template: ClipTemplate; aspect?: ExportAspect; layout?: (typeof layouts)[number] };

const choose =
  ({ template, aspect, layout }: Design): EditOperation =>
  (state) =>
    setLayout({ ...setStrategy(state, template).state, aspect }, layout?.id);

const savedAs = (state: EditorState): ClipRecord => ({
  ...clip,
  template: state.template,
  userEdit: toUserEdit(state, "2026-01-01T10:00:00.000Z"),
});

/** The boxes of the regions and the camera as the stage has them. */
function onStage(state: EditorState, { template, aspect, layout }: Design) {
  const sizes = { firstSize: RECORDED, shownSize: RECORDED, showsExport: false };
  const camera = cameraOfDocument(state);
  const scene = stageScene({ clip, aspect, template, layout, camera, ...sizes });
  const regions = state.elements.flatMap((element) =>
    element.kind === "region" ? (drawnRegion(element, scene.picture, scene.recordedRatio) ?? []) : [],
  );
  return { scene, camera: scene.camera!.frame, regions: regions.map(boxesOf) };
}

const boxesOf = ({ source, frame }: RegionElement) => ({ source, frame });

const drawnBoxes = ({ userEdit }: ClipRecord) => ({
  camera: userEdit!.webcam!.placement!.frame,
  regions: userEdit!.elements!.flatMap((each) => (each.kind === "region" ? [boxesOf(each)] : [])),
});

/** The part of the recording that a box of such a picture magnifies. */
function partOf(source: Rect, design: Design): Rect {
  const chart = chartIn(design, 16 / 10);
  return rectWithin(chart.source, rectRelativeTo(chart.destination, source));
}
const close = (rect: Rect) =>
  Object.fromEntries(Object.entries(rect).map(([side, value]) => [side, expect.closeTo(value, 6)]));

test.each(pictures)("placed in $template, $aspect", (home) => {
  let history = createHistory(createEditorState(clip));
  const run = (operation: EditOperation) => {
    const document = operation(history.present).state;
    history = editorHistory(history, { type: "commit", document });
  };
  run(choose(home));
  const { destination } = chartIn(home, 16 / 10);
  run((state) =>
    addRegionElement(state, rectWithin(destination, { x: 0.8, y: 0.4, width: 0.1, height: 0.1 })),
  );
  const { id } = history.present.elements.find(({ kind }) => kind === "region")!;
  run((state) => setRegionFrame(state, id, { x: 0.1, y: 0.6, width: 0.3, height: 0.3 }));
  const { scene } = onStage(history.present, home);
  run((state) => placeWebcam(state, scene.camera!, { frame: { ...scene.camera!.frame, x: 0.5, y: 0.7 } }));
  const placed = history.present;
  const before = onStage(placed, home);

  for (const design of [
    ...pictures.map((each): Design => each),
    ...layouts.map((layout) => ({ ...home, layout })),
  ]) {
    run(choose(design));
    const { present } = history;
    const shown = onStage(present, design);
    const saved = savedAs(present);
    expect(present.elements).toBe(placed.elements);
    expect(documentsEqual(createEditorState(saved, BUILT_IN_LAYOUTS), present)).toBe(true);

    // Every region of the test lies in the part of the chart that no shape cuts off.
    const [region] = shown.regions;
    expect(partOf(region!.source, design)).toEqual(close(partOf(before.regions[0]!.source, home)));
    const { width, height } = shown.camera;
    expect([(width / height) * shown.scene.ratio, height]).toEqual([expect.closeTo(1), 0.22]);

    const { template, layout } = design;
    expect(drawnBoxes(withDrawnBoxes(saved, template, layout))).toEqual({
      camera: close(shown.camera),
      regions: shown.regions,
    });
    if (layout) {
      const box = layoutForClip(layout, saved).elements.find(({ kind }) => kind === "webcam")!;
      expect(box.rect).toEqual(shown.camera);
    }
    const recipe = portableClipMetadata(saved, template, layout);
    expect(drawnBoxes(clipSchema.parse(recipe))).toEqual({
      camera: close(shown.camera),
      regions: shown.regions,
    });
    expect(clipSchema.parse(asPlaced(recipe)).userEdit).toEqual(clipSchema.parse(saved).userEdit);
  }

  run(choose(home));
  expect(onStage(history.present, home)).toEqual(before);
  while (!documentsEqual(history.present, placed)) history = editorHistory(history, { type: "undo" });
  expect(onStage(history.present, home)).toEqual(before);

  const other = { ...clip, id: "other", template: "vertical" as const, webcamPath: undefined };
  const merged = planMergedClip({
    id: "merged",
    directory: "/merged",
    parts: [other, savedAs(placed)].map((each) => ({
      clip: each,
      probe: { durationSeconds: 40, picture: RECORDED },
    })),
    joined: {
      path: "/merged.mp4",
      probe: { durationSeconds: 80, ...RECORDED },
      join: "copy",
      sourceBytes: 1,
    },
    camera: { path: "/camera.mp4", filmed: [{ start: 40, end: 80 }], voiced: [] },
    now: "2026-01-01T11:00:00.000Z",
    warnings: [],
  });
  const opened = createEditorState(merged);
  expect(onStage(choose(home)(opened).state, home)).toMatchObject({
    camera: before.camera,
    regions: before.regions,
  });
  const inOther = onStage(opened, other).regions[0]!;
  expect(partOf(inOther.source, other)).toEqual(close(partOf(before.regions[0]!.source, home)));
});
