import { readFile } from "node:fs/promises";
import { WHITE } from "#model/colors.ts";
import type { Size } from "#model/geometry.ts";
import type { WorkFiles } from "../programs/filterGraph.ts";
import { escapeFilterArgument } from "../programs/filterText.ts";
import type { RenderRuntime } from "../programs/runtime.ts";
import { buildSubtitleDocument, type SubtitleText } from "./subtitleDocument.ts";

/** Draws texts as subtitles, which find letters in other fonts when the wanted one lacks them. */

/** The filter that draws the texts; their document is among the files to write. */
export async function subtitlesFilter(
  runtime: RenderRuntime,
  files: WorkFiles,
  name: string,
  canvas: Size,
  texts: readonly SubtitleText[],
): Promise<string> {
  const scales = new Map<string, number>();
  for (const { fontName } of texts)
    if (!scales.has(fontName)) scales.set(fontName, await letterScale(runtime, files, fontName));
  const scaled = texts.map((text) => ({ ...text, letterScale: scales.get(text.fontName) }));
  const path = files.add(`${name}.ass`, () => buildSubtitleDocument(canvas, scaled));
  return `subtitles=filename=${escapeFilterArgument(path)}`;
}

const SAMPLE = { width: 400, height: 300, fontSize: 200 };

/**
 * Subtitles count a font's size from its highest to its lowest letter, everything else, the editor's previews among
 * them, by its nominal size. How far the two lie apart is the font's own affair, so it is measured, once.
 */
function letterScale(runtime: RenderRuntime, files: WorkFiles, fontName: string): Promise<number> {
  const known = runtime.letterScales.get(fontName);
  if (known) return known;
  const measured = measureLetterScale(runtime, files, fontName).catch(() => 1);
  runtime.letterScales.set(fontName, measured);
  return measured;
}

async function measureLetterScale(
  { tools }: RenderRuntime,
  files: WorkFiles,
  fontName: string,
): Promise<number> {
  const { width, height, fontSize } = SAMPLE;
  const letter: SubtitleText = {
    ...{ fontName, fontSize, color: WHITE, bold: false, align: "center" },
    ...{ x: width * 0.75, y: height / 2, cues: [{ startSeconds: 0, endSeconds: 1, text: "H" }] },
  };
  const name = `letter-${fontName.replaceAll(" ", "-")}`;
  const document = files.add(`${name}.ass`, () => buildSubtitleDocument(SAMPLE, [letter]));
  const picture = files.pathOf(`${name}.gray`);
  await files.ready();
  const filters = [
    `drawtext=text=H:font=${escapeFilterArgument(fontName)}:fontsize=${fontSize}:fontcolor=white:x=20:y=20`,
    `subtitles=filename=${escapeFilterArgument(document)}`,
    "format=gray",
  ].join(",");
  const black = ["-f", "lavfi", "-i", `color=black:s=${width}x${height}:r=10:d=0.1`];
  await tools.runFfmpeg([...black, "-vf", filters, "-frames:v", "1", "-f", "rawvideo", picture], "render");
  const pixels = await readFile(picture);
  const letterHeight = (from: number) =>
    Array.from({ length: height }, (_, row) =>
      pixels.subarray(row * width + from, row * width + from + width / 2).some((grey) => grey > 128),
    ).filter(Boolean).length;
  return letterHeight(0) / letterHeight(width / 2) || 1;
}
