import { withTimeLimit } from "#core/common/index.ts";
import type { ShellWindow } from "#desktop/shell.ts";
import { fontStack } from "#model/captions/fonts.ts";
import { boxBehind } from "#model/captions/look.ts";
import { toCssColor } from "#model/colors.ts";
import type { Size } from "#model/geometry.ts";
import { frameAt, type Piece } from "../playing/pieces.ts";
import { CONCAT_INPUT_ARGUMENTS, concatFileLine, concatList } from "../programs/concatList.ts";
import type { FilterGraph } from "../programs/filterGraph.ts";
import { filterNumber } from "../programs/filterText.ts";
import type { RenderRuntime } from "../programs/runtime.ts";
import { layOver, type PixelBox } from "./fitPicture.ts";
import type { SubtitleText } from "./subtitleDocument.ts";
import type { SubtitleScene } from "./subtitles.ts";
import pageScript from "./textPage.js?raw";

/**
 * Draws texts that ffmpeg draws otherwise than the editor's stage, such as those with coloured emoji. A hidden page
 * makes a picture of all that a text reads, and the pictures are laid over the video.
 */

/** A browser may have to start first. */
const LOAD_TIMEOUT_MS = 60_000;
const ANSWER_TIMEOUT_MS = 20_000;
const LATE = "The page that draws texts did not answer.";

/** The most pixels of pictures that are drawn at once. */
const SHEET_PIXELS = 2_000_000;

const PAGE = `<!doctype html><meta charset="utf-8"><title>Velmora texts</title><script>${pageScript}</script>`;

/** Draws something over the picture of a piece. */
export type Drawing = (graph: FilterGraph, below: string, piece: Piece) => string;

/** Opens its page for the first text. All pictures are drawn before the export begins, so that none fails during it. */
export class TextPainter {
  /** Tells which texts had to be drawn without the page. */
  warning?: string;
  private window?: ShellWindow;
  private loading?: Promise<void>;

  constructor(private readonly runtime: Pick<RenderRuntime, "shell" | "tools">) {}

  close(): void {
    this.window?.destroy();
  }

  async paint({ canvas, edit, files }: SubtitleScene, text: SubtitleText): Promise<Drawing> {
    const style = styleOf(text, canvas);
    // Where the edit plays fast, many readings last less than a frame.
    const cues = text.cues.flatMap((cue) => {
      const firstFrame = frameAt(cue.startSeconds, edit.frameRate);
      const endFrame = frameAt(cue.endSeconds, edit.frameRate);
      return endFrame > firstFrame ? [{ text: cue.text, firstFrame, endFrame }] : [];
    });
    if (cues.length === 0) return (_graph, below) => below;
    const readings = [...new Set(cues.map((cue) => cue.text))];
    const box = await this.ask<PixelBox>("boxAround", readings, style, canvas, text.fontSize / 2);
    const draw = async (texts: readonly string[], style: string) => {
      const pictures = await this.ask<string[]>("picturesOf", texts, style, canvas, box);
      return pictures.map((picture) => files.addNumbered("text", ".png", Buffer.from(picture, "base64")));
    };
    const [nothing] = await draw([""], "");
    const atOnce = Math.max(1, Math.floor(SHEET_PIXELS / (box.width * box.height)));
    const pictures: string[] = [];
    while (pictures.length < readings.length)
      pictures.push(...(await draw(readings.slice(pictures.length, pictures.length + atOnce), style)));
    const pathOf = new Map(readings.map((reading, index) => [reading, pictures[index]!]));
    const stills = cues.map((cue) => ({ ...cue, path: pathOf.get(cue.text)! }));
    return (graph, below, piece) => {
      const endOfPiece = piece.firstFrame + piece.frames;
      const shown = stills.filter(
        (still) => still.endFrame > piece.firstFrame && still.firstFrame < endOfPiece,
      );
      return shown.length > 0 ? layStills(graph, below, shown, nothing!, box, piece.frameRate) : below;
    };
  }

  private async ask<T>(question: "boxAround" | "picturesOf", ...args: unknown[]): Promise<T> {
    if (this.runtime.tools.isStopped) throw new Error("The export has ended.");
    this.loading ??= this.open();
    await this.loading;
    const script = `${question}(${args.map((value) => JSON.stringify(value)).join()})`;
    return (await withTimeLimit(this.window!.run(script), ANSWER_TIMEOUT_MS, LATE)) as T;
  }

  private async open(): Promise<void> {
    const { shell } = this.runtime;
    if (!shell) throw new Error("There is no browser to draw texts.");
    const size = { width: 320, height: 240 };
    this.window = shell.createWindow({ title: "Velmora texts", ...size, hiddenPage: true });
    await withTimeLimit(this.window.loadDocument(PAGE), LOAD_TIMEOUT_MS, LATE);
  }
}

/** The styles with which the editor's stage places and draws the text. */
function styleOf(text: SubtitleText, canvas: Size): string {
  const { fontName, fontSize, lineHeight = "normal", bold, color, background, align, heldInside } = text;
  const before = { left: "0%", center: "50%", right: "100%" }[align];
  const place = (at: number, share: string, side: number) =>
    heldInside ? `clamp(0px, ${at}px - ${share}, ${side}px - 100%)` : `calc(${at}px - ${share})`;
  const fill = background && toCssColor(background);
  return [
    "position: absolute; top: 0; left: 0; white-space: pre",
    "font-kerning: none; font-optical-sizing: none; text-rendering: geometricPrecision",
    `font: ${bold ? 700 : 400} ${fontSize}px/${lineHeight} ${fontStack(fontName, process.platform)}`,
    `color: ${toCssColor(color)}; text-align: ${align}`,
    `translate: ${place(text.x, before, canvas.width)} ${place(text.y, "50%", canvas.height)}`,
    fill ? `border-image: ${boxBehind(fill, `${fontSize / 4}px`)}` : "",
  ].join(";");
}

interface Still {
  path: string;
  firstFrame: number;
  endFrame: number;
}

/** Reads all pictures as one input, with an empty picture between them and after the last. */
function layStills(
  graph: FilterGraph,
  below: string,
  stills: readonly Still[],
  nothing: string,
  box: PixelBox,
  frameRate: number,
): string {
  const entry = (path: string, frames: number) =>
    frames > 0
      ? [
          concatFileLine(path, "png_pipe"),
          `option framerate ${frameRate}`,
          // Otherwise ffmpeg takes a "%d" in a folder's name for a number to fill in.
          "option pattern_type none",
          `duration ${filterNumber(frames / frameRate)}`,
        ]
      : [];
  const lines = stills.flatMap(({ path, firstFrame, endFrame }, index) => [
    ...entry(path, endFrame - firstFrame),
    ...entry(nothing, (stills[index + 1]?.firstFrame ?? endFrame + 1) - endFrame),
  ]);
  const list = graph.files.addNumbered("stills", ".ffconcat", concatList(lines));
  const pictures = graph.chain(
    [`${graph.input(list, CONCAT_INPUT_ARGUMENTS)}:v`],
    [`setpts=PTS+${stills[0]!.firstFrame}`, "scale=out_color_matrix=bt709:out_range=tv", "format=yuva420p"],
  );
  return layOver(graph, below, pictures, box);
}
