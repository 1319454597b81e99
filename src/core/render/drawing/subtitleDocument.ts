import { CAPTION_MARGIN } from "#model/captions/look.ts";
import { hexByte, type RgbaColor } from "#model/colors.ts";
import type { OutputWindow } from "#model/editing/outputTime.ts";
import type { Size } from "#model/geometry.ts";

/** Writes timed texts as an ASS document, which ffmpeg's "subtitles" filter draws. */

/** What a text reads for a while. */
export interface SubtitleCue extends OutputWindow {
  text: string;
  /** Where it stands, unless it stands where its text does. */
  x?: number;
  y?: number;
}

export interface SubtitleText {
  fontName: string;
  /** Pixels, like everything here. */
  fontSize: number;
  /** How many times larger the size must be in the document, as subtitles draw letters smaller than it says. */
  letterScale?: number;
  /** In font sizes; the font's own when absent. */
  lineHeight?: number;
  color: RgbaColor;
  /** Fills a box behind the text. */
  background?: RgbaColor;
  bold: boolean;
  /** Which side of the text lies at `x`; it is always centred on `y`. */
  align: "left" | "center" | "right";
  x: number;
  y: number;
  /** Each reading is moved, as far as it needs to be, so that the frame's edge does not cut it. Only for a centred text. */
  heldInside?: boolean;
  cues: SubtitleCue[];
}

/** How far the box behind a text reaches beyond it. */
export const boxMargin = (fontSize: number): number => Math.max(2, Math.round(fontSize * CAPTION_MARGIN));

const ALIGNMENT = { left: 4, center: 5, right: 6 } as const;
const TRANSPARENT: RgbaColor = { r: 0, g: 0, b: 0, a: 0 };

const STYLE_FORMAT =
  "Format: Name, Fontname, Fontsize, PrimaryColour, SecondaryColour, OutlineColour, BackColour, Bold, Italic, Underline, StrikeOut, ScaleX, ScaleY, Spacing, Angle, BorderStyle, Outline, Shadow, Alignment, MarginL, MarginR, MarginV, Encoding";
const EVENT_FORMAT = "Format: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text";

export function buildSubtitleDocument(canvas: Size, texts: readonly SubtitleText[]): string {
  return [
    "[Script Info]",
    "ScriptType: v4.00+",
    `PlayResX: ${canvas.width}`,
    `PlayResY: ${canvas.height}`,
    "ScaledBorderAndShadow: yes",
    "WrapStyle: 2",
    "",
    "[V4+ Styles]",
    STYLE_FORMAT,
    ...texts.map(styleLine),
    "",
    "[Events]",
    EVENT_FORMAT,
    ...texts.flatMap((text, index) => text.cues.flatMap((cue) => cueLines(text, cue, index))),
    "",
  ].join("\n");
}

export const documentFontSize = ({ fontSize, letterScale = 1 }: SubtitleText): number =>
  Math.max(1, Math.round(fontSize * letterScale));

function styleLine(text: SubtitleText, index: number): string {
  const { background, bold, align, fontName } = text;
  const fontSize = documentFontSize(text);
  const primary = toAssColor(text.color);
  const outline = toAssColor(background ?? TRANSPARENT);
  // Style 4 draws one box around all lines and takes the shadow for its margin; 3 would lay a box under each line.
  const [borderStyle, margin] = background ? [4, boxMargin(text.fontSize)] : [1, 0];
  const colors = [primary, primary, outline, outline];
  const upright = [bold ? -1 : 0, 0, 0, 0];
  const unscaled = [100, 100, 0, 0];
  const placed = [borderStyle, 0, margin, ALIGNMENT[align], 0, 0, 0, 1];
  return `Style: ${[`text${index}`, fontName, fontSize, ...colors, ...upright, ...unscaled, ...placed].join(",")}`;
}

function cueLines(text: SubtitleText, cue: SubtitleCue, index: number): string[] {
  const { fontSize, letterScale = 1, lineHeight, background } = text;
  const { x, y } = { ...text, ...cue };
  const [start, end] = [cue.startSeconds, cue.endSeconds].map(formatAssTime);
  const event = (atY: number, tags: string, words: string) =>
    `Dialogue: 0,${start},${end},text${index},,0,0,0,,{\\pos(${Math.round(x)},${Math.round(atY)})${tags}}${words}`;
  // An empty line would be half as high as the others.
  const lines = cue.text.split(/\r\n?|\n/).map((line) => (line ? escapeAssText(line) : "\\h"));
  if (!lineHeight) return [event(y, "", lines.join("\\N"))];

  // Subtitles know no line height. So each line is placed by itself, over the box of an unseen text stretched to fit.
  const rows = lines.map((line) => line.replaceAll(" ", "\\h"));
  const stretch = Math.round((100 * lineHeight) / letterScale);
  const middle = (rows.length - 1) / 2;
  return [
    ...(background ? [event(y, `\\1a&HFF&\\fscy${stretch}`, rows.join("\\N"))] : []),
    ...rows.map((line, row) => event(y + (row - middle) * lineHeight * fontSize, "\\4a&HFF&", line)),
  ];
}

/** Subtitle colours count transparency, and go from blue to red. */
const toAssColor = ({ r, g, b, a }: RgbaColor): string => `&H${[255 - a, b, g, r].map(hexByte).join("")}&`;

function formatAssTime(seconds: number): string {
  const total = Math.round(Math.max(0, seconds * 100));
  const twoDigits = (value: number) => String(value).padStart(2, "0");
  const [hours, minutes] = [Math.floor(total / 360_000), Math.floor(total / 6_000) % 60];
  return `${hours}:${twoDigits(minutes)}:${twoDigits(Math.floor(total / 100) % 60)}.${twoDigits(total % 100)}`;
}

/**
 * Nothing a user types is a command. A backslash has no escape of its own: an invisible character behind it keeps
 * "\N" from breaking the line.
 */
const escapeAssText = (line: string): string => line.replaceAll("\\", "\\\u2060").replace(/[{}]/g, "\\$&");
