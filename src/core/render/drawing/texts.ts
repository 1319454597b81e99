import { COLOURED_EMOJI, needsOtherFonts } from "#model/captions/fonts.ts";
import type { RenderRuntime } from "../programs/runtime.ts";
import type { SubtitleText } from "./subtitleDocument.ts";
import { type SubtitleScene, subtitlesFilter } from "./subtitles.ts";
import type { Drawing, TextPainter } from "./textPictures.ts";

export interface TextScene extends SubtitleScene {
  painter: TextPainter;
}

const anyReads = (texts: readonly SubtitleText[], isMeant: (reading: string) => boolean): boolean =>
  texts.some(({ cues }) => cues.some(({ text }) => isMeant(text)));

/** Draws texts in their order: as subtitles, and as pictures where only a browser draws them as the stage does. */
export async function drawTexts(
  runtime: RenderRuntime,
  scene: TextScene,
  texts: readonly SubtitleText[],
): Promise<Drawing> {
  const { painter } = scene;
  if (anyReads(texts, needsOtherFonts)) {
    if (texts.length > 1) {
      const drawings: Drawing[] = [];
      for (const text of texts) drawings.push(await drawTexts(runtime, scene, [text]));
      return (graph, below, piece) => drawings.reduce((picture, draw) => draw(graph, picture, piece), below);
    }
    try {
      return await painter.paint(scene, texts[0]!);
    } catch (error) {
      console.warn("[render] a text could not be drawn by a browser", error);
      if (anyReads(texts, (text) => COLOURED_EMOJI.test(text)))
        painter.warning =
          "Coloured emoji could not be drawn, so this export shows them in one colour or as empty boxes.";
    }
  }
  const filter = await subtitlesFilter(runtime, scene, texts);
  return (graph, below) => graph.chain([below], [filter]);
}
