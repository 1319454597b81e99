/** The faces that captions are drawn with, on the stage as in the export. */

export const TEXT_FONT_FAMILIES = [
  "Inter",
  "Helvetica Neue",
  "SF Pro Display",
  "Georgia",
  "IBM Plex Mono",
  "Impact",
];

/** What is drawn in place of a family. */
const STAND_INS: Readonly<Record<string, Partial<Record<"darwin" | "win32" | "linux", string>>>> = {
  Inter: { darwin: "SF Pro Display", win32: "Segoe UI" },
  "IBM Plex Mono": { darwin: "Menlo", win32: "Consolas", linux: "DejaVu Sans Mono" },
  // Linux itself takes this one in its place. A browser would take another.
  Georgia: { linux: "DejaVu Serif" },
  // Linux itself would take one that has signs in place of letters.
  Impact: { linux: "Liberation Sans Narrow" },
};

export function resolveExportFontFamily(family: string, platform: string): string {
  const standIns = Object.hasOwn(STAND_INS, family) ? STAND_INS[family] : undefined;
  return standIns?.[platform === "win32" || platform === "linux" ? platform : "darwin"] ?? family;
}

/** For a style sheet. Where a face is missing, ffmpeg takes the system's default, and so does this. */
export const fontStack = (face: string, platform: string): string =>
  `${JSON.stringify(face)}, ${platform === "linux" ? '"DejaVu Sans"' : "system-ui"}, sans-serif`;

/** Only a browser draws these. Some have a plain form, too, but few fonts hold it. */
export const COLOURED_EMOJI = /(?![\d#*©®™])\p{Emoji}|\ufe0f/u;

/** Letters other than Latin, Greek, Cyrillic and the usual signs. */
const RARE_LETTERS = /[\u0530-\u1dff\u20c0-\u20ff\u2400-\u{10ffff}]/u;

/** Whether the wanted font may lack letters of a text. */
export const needsOtherFonts = (text: string): boolean =>
  RARE_LETTERS.test(text) || COLOURED_EMOJI.test(text);
