import { resolveExportFontFamily } from "#model/captions/fonts.ts";
import { captionLook, captionPoint } from "#model/captions/look.ts";
import { captionChangesAt, changesOverTime, readCaption } from "#model/captions/variables.ts";
import { roomInFrame, wrapLines } from "#model/captions/wrapLines.ts";
import type { ClipRecord } from "#model/clip.ts";
import { firstSecondPlayed } from "#model/editing/outputTime.ts";
import type { RenderRuntime } from "../programs/runtime.ts";
import { readingsOver } from "./readings.ts";
import type { SubtitleText } from "./subtitleDocument.ts";
import type { Drawing } from "./textPictures.ts";
import { drawTexts, type TextScene } from "./texts.ts";

/** The texts that users lay over a clip, each for as long as its range of the recording plays. */
export async function buildCaptions(
  runtime: RenderRuntime,
  scene: TextScene & { clip: ClipRecord },
): Promise<{ draw: Drawing; warnings: string[] }> {
  const { clip, edit, canvas } = scene;
  const texts: SubtitleText[] = [];
  const warnings: string[] = [];
  for (const overlay of clip.userEdit?.overlays ?? []) {
    const { text: content, startSeconds: start, endSeconds: end } = overlay;
    if (!content.trim()) continue;
    const changes = changesOverTime(content, clip);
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
    texts.push({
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
    });
  }
  return { draw: await drawTexts(runtime, scene, texts), warnings };
}
