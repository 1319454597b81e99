/*
 * Turns a list of texts into one function that lays them over the picture of a piece. A text that
 * needs other fonts splits the list, and each part goes through drawTexts again, so the painter
 * gets one text at a time and its plain neighbours share a subtitle filter. A text that the
 * painter fails to draw falls back to that filter.
 */
import { COLOURED_EMOJI, needsOtherFonts } from "#model/captions/fonts.ts";
import { frameAt, type Piece } from "../playing/pieces.ts";
import type { RenderRuntime } from "../programs/runtime.ts";
import type { SubtitleCue, SubtitleText } from "./subtitleDocument.ts";
import { type SubtitleScene, subtitlesFilter } from "./subtitles.ts";
import type { Drawing, TextPainter } from "./textPictures.ts";

export interface TextScene extends SubtitleScene {
  painter: TextPainter;
}

const reads = ({ cues }: SubtitleText, isMeant: (reading: string) => boolean): boolean =>
  cues.some(({ text }) => isMeant(text));

/** Draws texts in their order: as subtitles, and as pictures where only a browser draws them as the stage does. */
export async function drawTexts(
  runtime: RenderRuntime,
  scene: TextScene,
  texts: readonly SubtitleText[],
): Promise<Drawing> {
  if (texts.length === 0) return (_graph, below) => below;
  const { painter } = scene;
  // Without a match this is -1, and texts[-1] is undefined.
  const at = texts.findIndex((text) => reads(text, needsOtherFonts));
  const text = texts[at];
  // A text that stands alone is not split again, which ends the recursion.
  if (text && texts.length > 1) {
    const drawings: Drawing[] = [];
    for (const part of [texts.slice(0, at), [text], texts.slice(at + 1)])
      drawings.push(await drawTexts(runtime, scene, part));
    // Each drawing gets the picture that the one before it returned, so later texts lie on top.
    return (graph, below, piece) => drawings.reduce((picture, draw) => draw(graph, picture, piece), below);
  }
  if (text) {
    try {
      return await painter.paint(scene, text);
    } catch (error) {
      console.warn("[render] a text could not be drawn by a browser", error);
      if (reads(text, (reading) => COLOURED_EMOJI.test(reading)))
        painter.warning =
          "Coloured emoji could not be drawn, so this export shows them in one colour or as empty boxes.";
    }
  }
  const filter = await subtitlesFilter(runtime, scene, texts);
  const cues = texts.flatMap((text) => text.cues);
  return (graph, below, piece) =>
    cues.some((cue) => isShownIn(piece, cue)) ? graph.chain([below], [filter]) : below;
}

/**
 * A cue that ends at frame 30 is not shown in a piece that starts there.
 */
const isShownIn = ({ firstFrame, frames, frameRate }: Piece, { startSeconds, endSeconds }: SubtitleCue) =>
  frameAt(startSeconds, frameRate) < firstFrame + frames && frameAt(endSeconds, frameRate) > firstFrame;
