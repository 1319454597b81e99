import { COLOURED_EMOJI } from "#model/captions/fonts.ts";
import { hasPairedBrackets } from "#model/readingOrder.ts";
import type { RenderRuntime } from "../programs/runtime.ts";
import type { SubtitleText } from "./subtitleDocument.ts";
import { type SubtitleScene, subtitlesFilter } from "./subtitles.ts";
import type { Drawing, TextPainter } from "./textPictures.ts";

export interface TextScene extends SubtitleScene {
  painter: TextPainter;
  warnings: string[];
}

/** What only a browser draws, and how it looks without one. */
const FOR_A_BROWSER = [
  {
    isIn: (text: string) => COLOURED_EMOJI.test(text),
    warning: "Coloured emoji could not be drawn, so this export shows them in one colour or as empty boxes.",
  },
  {
    isIn: hasPairedBrackets,
    warning: "Brackets beside Arabic or Hebrew could not be placed, so some may be on the wrong side.",
  },
];

/** Draws texts in their order: as subtitles, and as pictures where only a browser can draw them. */
export async function drawTexts(
  runtime: RenderRuntime,
  scene: TextScene,
  texts: readonly SubtitleText[],
): Promise<Drawing> {
  const { painter, warnings } = scene;
  const readings = texts.flatMap(({ cues }) => cues.map(({ text }) => text));
  const forBrowser = FOR_A_BROWSER.filter(({ isIn }) => readings.some(isIn));
  if (forBrowser.length > 0) {
    if (texts.length > 1) {
      const drawings: Drawing[] = [];
      for (const text of texts) drawings.push(await drawTexts(runtime, scene, [text]));
      return (graph, below, piece) => drawings.reduce((picture, draw) => draw(graph, picture, piece), below);
    }
    try {
      return await painter.paint(scene, texts[0]!);
    } catch (error) {
      console.warn("[render] a text could not be drawn by a browser", error);
      for (const { warning } of forBrowser) if (!warnings.includes(warning)) warnings.push(warning);
    }
  }
  const filter = await subtitlesFilter(runtime, scene, texts);
  return (graph, below) => graph.chain([below], [filter]);
}
