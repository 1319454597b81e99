import { Lane, withTimeLimit } from "#core/common/index.ts";
import type { ShellWindow } from "#desktop/shell.ts";
import { fontStack } from "#model/captions/fonts.ts";
import { boxBehind } from "#model/captions/look.ts";
import { toCssColor } from "#model/colors.ts";
import type { Size } from "#model/geometry.ts";
import { frameAt, type Piece } from "../playing/pieces.ts";
import { CONCAT_INPUT_ARGUMENTS, concatList } from "../programs/concatList.ts";
import type { FilterGraph } from "../programs/filterGraph.ts";
import { filterNumber } from "../programs/filterText.ts";
import type { RenderRuntime } from "../programs/runtime.ts";
import { layOver, type PixelBox } from "./fitPicture.ts";
import { PictureServer } from "./pictureServer.ts";
import type { SubtitleText } from "./subtitleDocument.ts";
import type { SubtitleScene } from "./subtitles.ts";
import pageScript from "./textPage.js?raw";

/**
 * Draws texts that ffmpeg cannot, such as those with coloured emoji. A hidden page makes a picture of all that a text
 * reads, as the editor's stage shows it, and the pictures are laid over the video.
 */

/** A browser may have to start first. */
const LOAD_TIMEOUT_MS = 60_000;
const ANSWER_TIMEOUT_MS = 20_000;
const LATE = "The page that draws texts did not answer.";

/** So many are drawn at once. */
const SHEET_PIXELS = 2_000_000;
/** So many pictures are waiting while the next sheet is drawn. */
const READ_AHEAD = 100;

const PAGE = `<!doctype html><meta charset="utf-8"><title>Velmora texts</title><script>${pageScript}</script>`;

/** Draws something over the picture of a piece. */
export type Drawing = (graph: FilterGraph, below: string, piece: Piece) => string;

/** Serves one export to its end. Its page opens for the first text. */
export class TextPainter {
  private readonly sheets = new Lane();
  private readonly pictures = new PictureServer();
  private window?: ShellWindow;
  private isClosed = false;
  private loading?: Promise<void>;

  constructor(private readonly runtime: Pick<RenderRuntime, "shell" | "tools">) {}

  /** Why a text could not be drawn, of which ffmpeg only knows that it got no picture. */
  get failure(): unknown {
    return this.runtime.tools.isStopped ? undefined : this.pictures.failure;
  }

  close(): void {
    this.isClosed = true;
    this.window?.destroy();
    this.pictures.close();
  }

  async paint({ canvas, edit }: SubtitleScene, text: SubtitleText): Promise<Drawing> {
    const style = styleOf(text, canvas);
    // At 100 times the speed most readings have no frame to show them.
    const cues = text.cues.flatMap((cue) => {
      const firstFrame = frameAt(cue.startSeconds, edit.frameRate);
      const endFrame = frameAt(cue.endSeconds, edit.frameRate);
      return endFrame > firstFrame ? [{ text: cue.text, firstFrame, endFrame }] : [];
    });
    if (cues.length === 0) return (_graph, below) => below;
    const readings = [...new Set(cues.map((cue) => cue.text))];
    const box = await this.ask<PixelBox>("boxAround", readings, style, canvas, text.fontSize / 2);
    await this.pictures.open();
    const draw = async (texts: readonly string[], style: string) => {
      const pictures = await this.sheets.run(() =>
        this.ask<string[]>("picturesOf", texts, style, canvas, box),
      );
      return pictures.map((picture) => Buffer.from(picture, "base64"));
    };
    const nothing = this.pictures.offer(async () => (await draw([""], ""))[0]!);
    const atOnce = Math.max(1, Math.floor(SHEET_PIXELS / (box.width * box.height)));
    const sheets = new Map<number, Promise<Buffer[]>>();
    const drawCue = async (index: number) => {
      const first = index - (index % atOnce);
      const texts = cues.slice(first, first + atOnce).map((cue) => cue.text);
      const sheet = sheets.get(first) ?? draw(texts, style);
      // They are asked for in their order, and all of a long export would fill the memory.
      if (index < first + texts.length - 1) sheets.set(first, sheet);
      else sheets.delete(first);
      return (await sheet)[index - first]!;
    };
    const stills = cues.map((cue, index) => ({
      ...cue,
      address: this.pictures.offer(() => drawCue(index)),
    }));
    return (graph, below, piece) => {
      const endOfPiece = piece.firstFrame + piece.frames;
      const shown = stills.filter(
        (still) => still.endFrame > piece.firstFrame && still.firstFrame < endOfPiece,
      );
      return shown.length > 0 ? layStills(graph, below, shown, nothing, box, piece.frameRate) : below;
    };
  }

  /** How wide each letter is, in pixels. */
  widthsOf(letters: readonly string[], look: SubtitleText): Promise<number[]> {
    return this.ask("widthsOf", letters, fontOf(look));
  }

  private async ask<T>(question: "boxAround" | "picturesOf" | "widthsOf", ...args: unknown[]): Promise<T> {
    if (this.isClosed || this.runtime.tools.isStopped) throw new Error("The export has ended.");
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

const fontOf = ({ fontName, fontSize, lineHeight, bold }: SubtitleText): string =>
  `${bold ? 700 : 400} ${fontSize}px/${lineHeight ?? "normal"} ${fontStack(fontName, process.platform)}`;

/** As the stage places and draws it. */
function styleOf(text: SubtitleText, canvas: Size): string {
  const { fontSize, color, background, align, heldInside } = text;
  const margin = background ? fontSize / 4 : 0;
  const before = { left: "0%", center: "50%", right: "100%" }[align];
  const place = (at: number, share: string, side: number) =>
    heldInside
      ? `clamp(${margin}px, ${at}px - ${share}, ${side}px - 100% - ${margin}px)`
      : `calc(${at}px - ${share})`;
  const fill = background && toCssColor(background);
  return [
    "position: absolute; top: 0; left: 0; white-space: pre",
    "font-kerning: none; font-optical-sizing: none; text-rendering: geometricPrecision",
    `font: ${fontOf(text)}`,
    `color: ${toCssColor(color)}; text-align: ${align}`,
    `translate: ${place(text.x, before, canvas.width)} ${place(text.y, "50%", canvas.height)}`,
    fill ? `border-image: ${boxBehind(fill, `${margin}px`)}` : "",
  ].join(";");
}

interface Still {
  address: string;
  firstFrame: number;
  endFrame: number;
}

/** One input shows them all; between them and behind the last stands a picture of nothing. */
function layStills(
  graph: FilterGraph,
  below: string,
  stills: readonly Still[],
  nothing: string,
  box: PixelBox,
  frameRate: number,
): string {
  const entry = (address: string, frames: number) =>
    frames > 0
      ? [
          `file ${address}`,
          `option framerate ${frameRate}`,
          // The one of the system's settings does not lead to this computer.
          "option http_proxy none",
          `duration ${filterNumber(frames / frameRate)}`,
        ]
      : [];
  const lines = stills.flatMap(({ address, firstFrame, endFrame }, index) => [
    ...entry(address, endFrame - firstFrame),
    ...entry(nothing, (stills[index + 1]?.firstFrame ?? endFrame + 1) - endFrame),
  ]);
  const input = graph.input(graph.files.addNumbered("stills", ".ffconcat", concatList(lines)), [
    ...CONCAT_INPUT_ARGUMENTS,
    ...["-protocol_whitelist", "file,http,tcp", "-thread_queue_size", String(READ_AHEAD)],
  ]);
  const pictures = graph.chain(
    [`${input}:v`],
    [`setpts=PTS+${stills[0]!.firstFrame}`, "scale=out_color_matrix=bt709:out_range=tv", "format=yuva420p"],
  );
  return layOver(graph, below, pictures, box);
}
