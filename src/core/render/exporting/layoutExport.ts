import { BLACK, parseCssColor } from "#model/colors.ts";
import { planOutputSeconds } from "#model/editing/outputTime.ts";
import { type CameraUse, effectiveEdit, type SourceRange } from "#model/effectiveEdit.ts";
import { layoutCanvas } from "#model/exporting/exportCanvas.ts";
import type { Rect, Size } from "#model/geometry.ts";
import { type ClipLayout, fitOf, isMediaKind, type LayoutElement } from "#model/layouts/layout.ts";
import { cameraInExport, composeLayoutForCamera } from "#model/layouts/layoutCamera.ts";
import { layoutInWindow } from "#model/layouts/layoutInWindow.ts";
import { cameraPicture, drawCameraPicture } from "../drawing/cameraPicture.ts";
import { buildCaptions } from "../drawing/captions.ts";
import {
  finishFit,
  layOver,
  type PictureFit,
  type PixelBox,
  rectToPixels,
  scaleToFit,
} from "../drawing/fitPicture.ts";
import { buildLayoutTexts } from "../drawing/layoutTexts.ts";
import { drawCanvas } from "../drawing/paint.ts";
import type { Drawing } from "../drawing/textPictures.ts";
import { drawTexts } from "../drawing/texts.ts";
import { playsAnyOf } from "../playing/pieces.ts";
import { playVideo } from "../playing/playback.ts";
import type { RenderRuntime } from "../programs/runtime.ts";
import type { CameraFootage } from "../recording/cameraFootage.ts";
import { type ExportComposition, exportClip, type RenderRequest, type RenderResult } from "./exportClip.ts";
import { cameraCutOut, type ExportScene } from "./exportScene.ts";
import { cameraSound } from "./exportSound.ts";

/** Exports a clip through one of the user's own designs. */
export async function exportWithLayout(
  runtime: RenderRuntime,
  layout: ClipLayout,
  request: RenderRequest,
): Promise<RenderResult> {
  if (typeof layout !== "object" || layout === null) throw new TypeError("A ClipLayout is required");
  const canvas = layoutCanvas(layout.aspect);
  const lane = request.clip.userEdit?.webcam;
  // A hidden camera keeps its place, so that a warning can say why nothing is drawn there.
  const composed = composeLayoutForCamera(
    layoutInWindow(layout, request.clip),
    request.clip,
    lane && { ...lane, hidden: false },
  );
  return exportClip(runtime, request, {
    baseCanvas: canvas,
    framing: "fit",
    requirement: `the ${layout.name} layout`,
    compose: (scene) =>
      composeLayout(
        runtime,
        composed,
        scene,
        cameraInExport(request.clip, effectiveEdit(request.clip).camera, layout),
      ),
  });
}

/** What is drawn, from the lowest to the highest: pictures, and the texts between them. */
type Layer = { type: "chart" | "camera"; element: LayoutElement } | { type: "texts"; draw: Drawing };

async function composeLayout(
  runtime: RenderRuntime,
  layout: ClipLayout,
  scene: ExportScene,
  { seen, heard }: CameraUse,
): Promise<ExportComposition> {
  const { clip, recording, canvas } = scene;
  const { userEdit, region } = clip;
  const background = parseCssColor(layout.background);
  const [elements, unusable] = drawableElements(layout);
  const hasCameraElement = elements.some(({ kind }) => kind === "webcam");
  const camera = hasCameraElement ? cameraOfLayout(scene, seen) : undefined;
  const portrait = typeof camera === "object" ? cameraPicture(camera, seen) : camera;
  const sound = cameraSound(scene, heard);
  const { layers, lacks } = await stackLayers(runtime, elements, typeof portrait === "object", scene);
  const charts = layers.filter(({ type }) => type === "chart").length;
  const { draw: drawCaptions, warnings } = await buildCaptions(runtime, scene);

  return {
    warnings: [
      userEdit?.elements?.some(({ kind }) => kind === "region") &&
        "Region elements are not drawn in a layout export yet, so they were left out.",
      !background &&
        `Layout background "${layout.background}" is not a colour Velmora can read; the canvas is black.`,
      ...unusable.map(({ id }) => `Element ${id} has no usable rectangle and was skipped.`),
      ...[portrait, sound, ...lacks, ...warnings],
    ].filter((each) => typeof each === "string"),
    sound: typeof sound === "object" ? sound : undefined,
    picture: (graph, piece) => {
      const chartCopies =
        charts > 0
          ? graph.copies(playVideo(graph, recording, piece, { region, keepRight: true }), charts)
          : [];
      let picture: string | undefined;
      const below = () => picture ?? drawCanvas(graph, background ?? BLACK, canvas, piece);
      for (const layer of layers) {
        if (layer.type === "texts") {
          picture = layer.draw(graph, below(), piece);
          continue;
        }
        const box = rectToPixels(layer.element.rect, canvas);
        const look = lookOf(layer.element);
        if (layer.type === "camera" && typeof portrait === "object") {
          picture = drawCameraPicture(graph, below(), portrait, box, look, piece);
        } else {
          const scaled = graph.chain([chartCopies.pop()!], scaleToFit(box, look));
          const chart = finishFit(graph, scaled, box, look);
          picture = !picture && hidesCanvas(box, look, canvas) ? chart : layOver(graph, below(), chart, box);
        }
      }
      return drawCaptions(graph, below(), piece);
    },
  };
}

/** Laying a chart over a canvas that it hides would cost a third of the export's time. */
const hidesCanvas = (box: PixelBox, { fit, cornerRadius }: PictureFit, canvas: Size): boolean =>
  fit !== "contain" &&
  cornerRadius <= 0 &&
  box.x === 0 &&
  box.y === 0 &&
  box.width === canvas.width &&
  box.height === canvas.height;

const isUsableRect = (rect: Rect | undefined): rect is Rect =>
  rect !== undefined &&
  [rect.x, rect.y, rect.width, rect.height].every(Number.isFinite) &&
  rect.width > 0 &&
  rect.height > 0;

function lookOf(element: LayoutElement): PictureFit {
  const { crop, cornerRadius = 0 } = element;
  return {
    crop: isUsableRect(crop) ? crop : undefined,
    fit: fitOf(element),
    cornerRadius: Number.isFinite(cornerRadius) ? cornerRadius : 0,
  };
}

/** The visible elements, lowest first, and those without a usable place. */
function drawableElements({ elements = [] }: ClipLayout): [LayoutElement[], LayoutElement[]] {
  const visible = elements.filter(({ hidden }) => !hidden).toSorted((a, b) => (a.z ?? 0) - (b.z ?? 0));
  return [
    visible.filter(({ rect }) => isUsableRect(rect)),
    visible.filter(({ rect }) => !isUsableRect(rect)),
  ];
}

/** The camera for the layout's camera elements. In its place a sentence says why there is none, unless the user took it out. */
function cameraOfLayout(
  scene: ExportScene,
  seen: readonly SourceRange[],
): CameraFootage | string | undefined {
  const { clip, camera, edit } = scene;
  // Whoever trades without a camera lacks nothing, and a recording that is gone has been told.
  if (!camera) return undefined;
  // Whoever takes the camera out of a merged clip leaves a hidden lane. Any other clip then has none.
  if (seen.length === 0)
    return clip.userEdit?.webcam?.hidden && !clip.merge
      ? "The camera lane is hidden in this edit, so the webcam element draws nothing."
      : undefined;
  return playsAnyOf(edit, seen) ? camera : cameraCutOut(scene, "the webcam element draws nothing");
}

async function stackLayers(
  runtime: RenderRuntime,
  elements: readonly LayoutElement[],
  hasCamera: boolean,
  scene: ExportScene,
): Promise<{ layers: Layer[]; lacks: string[] }> {
  const segments = scene.edit.stretches;
  const context = { ...scene, segments, outputSeconds: planOutputSeconds(segments) };
  const layers: Layer[] = [];
  const lacks: string[] = [];
  let texts: LayoutElement[] = [];
  const flushTexts = async () => {
    const { texts: shown, warnings } = buildLayoutTexts(texts, context);
    texts = [];
    lacks.push(...warnings);
    if (shown.length === 0) return;
    layers.push({ type: "texts", draw: await drawTexts(runtime, scene, shown) });
  };
  for (const element of elements) {
    if (!isMediaKind(element.kind)) {
      texts.push(element);
    } else if (element.kind === "chart" || hasCamera) {
      await flushTexts();
      layers.push({ type: element.kind === "chart" ? "chart" : "camera", element });
    }
  }
  await flushTexts();
  return { layers, lacks };
}
