import { resolveExportFontFamily } from "#model/captions/fonts.ts";
import { captionLook, captionPoint, isSteadyLine } from "#model/captions/look.ts";
import { captionChangesAt, changesOverTime, readCaption } from "#model/captions/variables.ts";
import { roomInFrame, wrapLines } from "#model/captions/wrapLines.ts";
import type { ClipRecord } from "#model/clip.ts";
import { toFfmpegColor } from "#model/colors.ts";
import { firstSecondPlayed } from "#model/editing/outputTime.ts";
import { framesShowing, type Piece, type SourceRange } from "../playing/pieces.ts";
import type { FilterGraph } from "../programs/filterGraph.ts";
import {
  duringFrames,
  escapeDrawtextValue,
  escapeFilterArgument,
  filterNumber,
} from "../programs/filterText.ts";
import type { RenderRuntime } from "../programs/runtime.ts";
import { inkFor } from "./paint.ts";
import { readingsOver } from "./readings.ts";
import { boxMargin, type SubtitleText } from "./subtitleDocument.ts";
import type { Drawing } from "./textPictures.ts";
import { drawTexts, type TextScene } from "./texts.ts";

/** The texts that users lay over a clip. */

/** Something to draw over the picture while a range of the recording plays. */
export interface Caption extends SourceRange {
  draw: Drawing;
}

/** Every text of the edit with the moments it shows. */
export async function buildCaptions(
  runtime: RenderRuntime,
  scene: TextScene & { clip: ClipRecord },
): Promise<{ captions: Caption[]; warnings: string[] }> {
  const { clip, edit, canvas } = scene;
  const captions: Caption[] = [];
  const warnings: string[] = [];
  for (const overlay of clip.userEdit?.overlays ?? []) {
    const { text: content, startSeconds: start, endSeconds: end } = overlay;
    if (!content.trim()) continue;
    const changes = changesOverTime(content);
    const shownFrom = firstSecondPlayed(edit.stretches, overlay);
    const cues = readingsOver(
      edit.stretches,
      { start, end },
      {
        readAt: (at) => readCaption(content, clip, changes ? at : shownFrom),
        changesAt: (at) => (changes ? captionChangesAt(content, clip, at) : end),
      },
    );
    if (cues.length === 0) {
      const excerpt = content.trim().slice(0, 40);
      warnings.push(`The text "${excerpt}" sits in footage this edit removed, so it is not drawn.`);
      continue;
    }
    const { fontSize, color, background, fontFamily, bold, ...undrawn } = captionLook(overlay);
    undrawn satisfies Record<string, never>;
    const { x, y } = captionPoint(overlay);
    const room = roomInFrame(canvas.width / canvas.height, fontSize);
    const text: SubtitleText = {
      fontName: resolveExportFontFamily(fontFamily, process.platform),
      fontSize: Math.max(1, Math.round(fontSize * canvas.height)),
      color,
      background,
      bold,
      align: "center",
      x: x * canvas.width,
      y: y * canvas.height,
      heldInside: true,
      cues: cues.map((cue) => ({ ...cue, text: wrapLines(cue.text, room) })),
    };
    const draw = isSteadyLine(content, text.cues[0]!.text)
      ? drawSteadyLine(text)
      : await drawTexts(runtime, scene, [text]);
    captions.push({ start, end, draw });
  }
  return { captions, warnings };
}

function drawSteadyLine({ cues, fontName, fontSize, color, background, bold, x, y }: SubtitleText): Drawing {
  const ink = inkFor([color, background]);
  const inkColor = toFfmpegColor(ink.mix(color));
  const heldInside = (side: "w" | "h", at: number) =>
    escapeFilterArgument(`max(0,min(${side}-text_${side},${filterNumber(at)}-text_${side}/2))`);
  const options = [
    `text=${escapeDrawtextValue(cues[0]!.text)}`,
    "expansion=none",
    `font=${escapeFilterArgument(fontName)}`,
    `fontcolor=${inkColor}`,
    `fontsize=${fontSize}`,
    `x=${heldInside("w", x)}`,
    `y=${heldInside("h", y)}`,
  ];
  if (background)
    options.push(
      "box=1",
      `boxcolor=${toFfmpegColor(ink.mix(background))}`,
      `boxborderw=${boxMargin(fontSize)}`,
    );
  if (bold) options.push(`borderw=${Math.max(1, Math.round(fontSize * 0.02))}`, `bordercolor=${inkColor}`);
  return (graph, below, shown) =>
    graph.chain([below], [ink.around(`drawtext=${options.join(":")}:enable='${duringFrames(shown)}'`)]);
}

export const drawCaptions = (
  graph: FilterGraph,
  picture: string,
  captions: readonly Caption[],
  piece: Piece,
): string =>
  captions.reduce((below, caption) => {
    const shown = framesShowing(piece, caption);
    return shown ? caption.draw(graph, below, shown) : below;
  }, picture);
