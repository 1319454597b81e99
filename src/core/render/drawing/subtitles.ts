import { readFile } from "node:fs/promises";
import { widthOf } from "#model/captions/wrapLines.ts";
import { WHITE } from "#model/colors.ts";
import type { Size } from "#model/geometry.ts";
import { frameAt, type Piece } from "../playing/pieces.ts";
import type { WorkFiles } from "../programs/filterGraph.ts";
import { escapeFilterArgument } from "../programs/filterText.ts";
import type { RenderRuntime } from "../programs/runtime.ts";
import { inkFor } from "./paint.ts";
import {
  boxMargin,
  buildSubtitleDocument,
  documentFontSize,
  type SubtitleCue,
  type SubtitleText,
} from "./subtitleDocument.ts";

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
  const scaled = await Promise.all(
    texts.map(async (text) => ({ ...text, letterScale: await letterScale(runtime, files, text.fontName) })),
  );
  const drawn = (await holdInside(runtime, scene, scaled)).map((text) => ({
    ...text,
    color: ink.mix(text.color),
    background: text.background && ink.mix(text.background),
    cues: text.cues.flatMap((cue) => onFrames(cue, edit.frameRate)),
  }));
  return ink.around(documentFilter(files, canvas, drawn));
}

function documentFilter(files: WorkFiles, canvas: Size, texts: readonly SubtitleText[]): string {
  const path = files.addNumbered("texts", ".ass", buildSubtitleDocument(canvas, texts));
  return `subtitles=filename=${escapeFilterArgument(path)}`;
}

/** Subtitles count hundredths of a second, so cues begin and end between two frames. One without a frame is left out. */
function onFrames(cue: SubtitleCue, frameRate: number): SubtitleCue[] {
  const [first, end] = [frameAt(cue.startSeconds, frameRate), frameAt(cue.endSeconds, frameRate)];
  return end > first
    ? [{ ...cue, startSeconds: (first - 0.5) / frameRate, endSeconds: (end - 0.5) / frameRate }]
    : [];
}

/** No line is higher than this, in font sizes. */
const LINE_HEIGHT = 1.5;

const linesOf = (cue: SubtitleCue) => cue.text.split("\n");

/** Moves each reading of the texts that are held inside the frame, as far as it needs to be. */
async function holdInside(
  runtime: RenderRuntime,
  { files, canvas }: SubtitleScene,
  texts: readonly SubtitleText[],
): Promise<readonly SubtitleText[]> {
  const mayReachOut = ({ x, y, fontSize, cues, heldInside }: SubtitleText) => {
    const fits = (at: number, size: number, side: number) => (size * fontSize) / 2 <= Math.min(at, side - at);
    return (
      heldInside &&
      !cues
        .map(linesOf)
        .every(
          (lines) =>
            fits(x, Math.max(...lines.map(widthOf)), canvas.width) &&
            fits(y, lines.length * LINE_HEIGHT, canvas.height),
        )
    );
  };
  const measured = texts.filter(mayReachOut);
  if (measured.length === 0) return texts;

  const sizeOf = await measureLetters(runtime, files, measured);
  const held = (at: number, size: number, side: number) => Math.max(size / 2, Math.min(side - size / 2, at));
  return texts.map((text) => {
    if (!measured.includes(text)) return text;
    const cues = text.cues.map((cue) => {
      const { width, height } = sizeOf(text, linesOf(cue));
      return { ...cue, x: held(text.x, width, canvas.width), y: held(text.y, height, canvas.height) };
    });
    return { ...text, cues };
  });
}

const SHEET = { width: 1200, rowHeight: 120, fontSize: 50, repeats: 10 };

/**
 * Tells how large lines of these texts are drawn. All their letters are measured on one sheet, each in a row of its own
 * and often: the box behind it tells the width, also of a blank, as an H stands before, between and after them.
 */
async function measureLetters(
  runtime: RenderRuntime,
  files: WorkFiles,
  texts: readonly SubtitleText[],
): Promise<(text: SubtitleText, lines: readonly string[]) => Size> {
  const { width, rowHeight, fontSize, repeats } = SHEET;
  const margin = boxMargin(fontSize);
  const keyOf = ({ fontName, bold }: SubtitleText, letter: string) => `${fontName} ${bold} ${letter}`;
  const rows = new Map<string, SubtitleText>();
  for (const text of texts)
    for (const letter of new Set(["H", ...text.cues.flatMap((cue) => [...linesOf(cue).join("")])])) {
      if (rows.has(keyOf(text, letter))) continue;
      const cue = { startSeconds: 0, endSeconds: 1, text: `H${`${letter}H`.repeat(repeats)}` };
      const place = { align: "left", x: margin, y: (rows.size + 0.5) * rowHeight } as const;
      const look = { fontSize, color: WHITE, background: WHITE };
      rows.set(keyOf(text, letter), { ...text, ...look, ...place, cues: [cue] });
    }

  const sheet = { width, height: rows.size * rowHeight };
  const pixels = await drawOnBlack(runtime, files, sheet, [documentFilter(files, sheet, [...rows.values()])]);
  /** In font sizes. */
  const boxes = new Map(
    [...rows].map(([key, row]): [string, Size] => {
      const middle = pixels.subarray(row.y * width, (row.y + 1) * width);
      const columns = middle.filter((grey) => grey > 128).length;
      const from = pixels.subarray((row.y - rowHeight / 2) * width);
      const height = inkHeight(from, { width, height: rowHeight }, 0, 2 * margin);
      const size = documentFontSize(row);
      return [key, { width: (columns - 2 * margin) / size, height: (height - 2 * margin) / size }];
    }),
  );
  return (text, lines) => {
    const boxOf = (letter: string) => boxes.get(keyOf(text, letter))!;
    const allHs = ((repeats + 1) * boxOf("H").width) / (2 * repeats + 1);
    const lengthOf = (line: string) =>
      [...line].reduce((sum, letter) => sum + (boxOf(letter).width - allHs) / repeats, 0);
    const size = documentFontSize(text);
    return {
      width: size * Math.max(...lines.map(lengthOf)),
      height: size * lines.length * boxOf("H").height,
    };
  };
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
