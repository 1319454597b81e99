import { readFile } from "node:fs/promises";
import { widthOf } from "#model/captions/wrapLines.ts";
import { WHITE } from "#model/colors.ts";
import type { Size } from "#model/geometry.ts";
import { frameAt, type Piece } from "../playing/pieces.ts";
import type { WorkFiles } from "../programs/filterGraph.ts";
import { escapeFilterArgument } from "../programs/filterText.ts";
import type { RenderRuntime } from "../programs/runtime.ts";
import { inkFor } from "./paint.ts";
import { boxMargin, buildSubtitleDocument, type SubtitleCue, type SubtitleText } from "./subtitleDocument.ts";

/** Draws texts as subtitles, which find letters in other fonts when the wanted one lacks them. */

export interface SubtitleScene {
  files: WorkFiles;
  canvas: Size;
  edit: Piece;
}

/** The filter that draws the texts; their document is among the files to write. */
export async function subtitlesFilter(
  runtime: RenderRuntime,
  scene: SubtitleScene,
  texts: readonly SubtitleText[],
): Promise<string> {
  const { files, canvas, edit } = scene;
  const ink = inkFor(texts.flatMap(({ color, background }) => [color, background]));
  const drawn = await Promise.all(
    texts.map(async (text) => ({
      ...text,
      ...(text.heldInside && (await placeInside(runtime, scene, text))),
      letterScale: await letterScale(runtime, files, text.fontName),
      color: ink.mix(text.color),
      background: text.background && ink.mix(text.background),
      cues: text.cues.flatMap((cue) => onFrames(cue, edit.frameRate)),
    })),
  );
  return ink.around(documentFilter(files, canvas, drawn));
}

function documentFilter(files: WorkFiles, canvas: Size, texts: readonly SubtitleText[]): string {
  const path = files.addNumbered("texts", ".ass", buildSubtitleDocument(canvas, texts));
  return `subtitles=filename=${escapeFilterArgument(path)}`;
}

/** Subtitles count hundredths of a second, so cues begin and end between two frames. One without a frame is left out. */
function onFrames({ startSeconds, endSeconds, text }: SubtitleCue, frameRate: number): SubtitleCue[] {
  const [first, end] = [frameAt(startSeconds, frameRate), frameAt(endSeconds, frameRate)];
  return end > first
    ? [{ text, startSeconds: (first - 0.5) / frameRate, endSeconds: (end - 0.5) / frameRate }]
    : [];
}

/** No line is higher than this, in font sizes. */
const LINE_HEIGHT = 1.5;

/** Where a centred text stands once it is moved so far that its widest reading lies inside the frame. */
async function placeInside(
  runtime: RenderRuntime,
  { files, canvas }: SubtitleScene,
  text: SubtitleText,
): Promise<Pick<SubtitleText, "x" | "y">> {
  const { x, y, fontSize } = text;
  const readings = text.cues.map((cue) => {
    const lines = cue.text.split("\n");
    return { ...cue, width: Math.max(...lines.map(widthOf)), height: lines.length * LINE_HEIGHT };
  });
  const widest = readings.reduce((a, b) => (b.width > a.width ? b : a));
  const fits = (at: number, size: number, side: number) => (size * fontSize) / 2 <= Math.min(at, side - at);
  if (fits(x, widest.width, canvas.width) && fits(y, widest.height, canvas.height)) return { x, y };

  // Its box is measured at half the size, for it can be larger than the frame.
  const sample: SubtitleText = {
    ...text,
    x: canvas.width,
    y: canvas.height,
    color: WHITE,
    background: WHITE,
    letterScale: await letterScale(runtime, files, text.fontName),
    cues: [{ startSeconds: 0, endSeconds: 1, text: widest.text }],
  };
  const doubled = { width: 2 * canvas.width, height: 2 * canvas.height };
  const pixels = await drawOnBlack(runtime, files, canvas, [documentFilter(files, doubled, [sample])]);
  const rows = inkHeight(pixels, canvas, 0, canvas.width);
  const columns = rows && pixels.filter((grey) => grey > 128).length / rows;
  const held = (at: number, box: number, side: number) => {
    const half = box - boxMargin(fontSize);
    return Math.max(half, Math.min(side - half, at));
  };
  return { x: held(x, columns, canvas.width), y: held(y, rows, canvas.height) };
}

/** Draws on one black frame, and answers its grey values. */
async function drawOnBlack(
  { tools }: RenderRuntime,
  files: WorkFiles,
  { width, height }: Size,
  filters: readonly string[],
): Promise<Buffer> {
  const path = files.addNumbered("sample", ".gray", "");
  await files.ready();
  const black = ["-f", "lavfi", "-i", `color=black:s=${width}x${height}:r=10:d=0.1`];
  const draw = ["-vf", [...filters, "format=gray"].join(","), "-frames:v", "1"];
  await tools.runFfmpeg([...black, ...draw, "-f", "rawvideo", path], "render");
  return readFile(path);
}

/** How many rows have something bright in them between two columns. */
const inkHeight = (pixels: Buffer, { width, height }: Size, from: number, to: number): number =>
  Array.from({ length: height }, (_, y) => pixels.subarray(y * width + from, y * width + to)).filter((row) =>
    row.some((grey) => grey > 128),
  ).length;

const SAMPLE = { width: 400, height: 300, fontSize: 200 };

/**
 * Subtitles take a font's size from its highest to its lowest letter, the editor's previews take its nominal size.
 * The ratio of the two differs from font to font, so it is measured, once for each.
 */
function letterScale(runtime: RenderRuntime, files: WorkFiles, fontName: string): Promise<number> {
  const known = runtime.letterScales.get(fontName);
  if (known) return known;
  const measured = measureLetterScale(runtime, files, fontName).catch(() => 1);
  runtime.letterScales.set(fontName, measured);
  return measured;
}

async function measureLetterScale(
  runtime: RenderRuntime,
  files: WorkFiles,
  fontName: string,
): Promise<number> {
  const { width, height, fontSize } = SAMPLE;
  const letter: SubtitleText = {
    fontName,
    fontSize,
    color: WHITE,
    bold: false,
    align: "center",
    x: width * 0.75,
    y: height / 2,
    cues: [{ startSeconds: 0, endSeconds: 1, text: "H" }],
  };
  const pixels = await drawOnBlack(runtime, files, SAMPLE, [
    `drawtext=text=H:font=${escapeFilterArgument(fontName)}:fontsize=${fontSize}:fontcolor=white:x=20:y=20`,
    documentFilter(files, SAMPLE, [letter]),
  ]);
  const [drawn, subtitled] = [0, width / 2].map((from) => inkHeight(pixels, SAMPLE, from, from + width / 2));
  return drawn && subtitled ? drawn / subtitled : 1;
}
