import { COLOURED_EMOJI } from "#model/captionFonts.ts";
import type { RenderRuntime } from "../programs/runtime.ts";
import type { SubtitleText } from "./subtitleDocument.ts";
import { type SubtitleScene, subtitlesFilter } from "./subtitles.ts";
import type { Drawing, TextPainter } from "./textPictures.ts";

export interface TextScene extends SubtitleScene {
  painter: TextPainter;
  warnings: string[];
}

const NO_EMOJI =
  "Coloured emoji could not be drawn, so this export shows them in one colour or as empty boxes.";

/** Draws texts in their order: as subtitles, and those with coloured emoji as pictures. */
export async function drawTexts(
  runtime: RenderRuntime,
  scene: TextScene,
  texts: readonly SubtitleText[],
): Promise<Drawing> {
  const { painter, warnings } = scene;
  if (texts.some(({ cues }) => cues.some(({ text }) => COLOURED_EMOJI.test(text)))) {
    if (texts.length > 1) {
      const drawings: Drawing[] = [];
      for (const text of texts) drawings.push(await drawTexts(runtime, scene, [text]));
      return (graph, below, piece) => drawings.reduce((picture, draw) => draw(graph, picture, piece), below);
    }
    try {
      return await painter.paint(scene, texts[0]!);
    } catch (error) {
      console.warn("[render] coloured emoji could not be drawn", error);
      if (!warnings.includes(NO_EMOJI)) warnings.push(NO_EMOJI);
    }
  }
  const filter = await subtitlesFilter(runtime, scene, texts);
  return (graph, below) => graph.chain([below], [filter]);
}
