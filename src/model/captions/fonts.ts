/** The faces that captions are drawn with, on the stage as in the export. */

type Installed = Partial<Record<"darwin" | "win32" | "linux", string>>;

/** The families that the editor offers, and what stands in for each where it is not installed. */
const STAND_INS: Readonly<Record<string, Installed>> = {
  Inter: { darwin: "SF Pro Display", win32: "Segoe UI" },
  "Helvetica Neue": { win32: "Arial", linux: "Liberation Sans" },
  "SF Pro Display": { win32: "Segoe UI", linux: "Inter" },
  Georgia: { linux: "DejaVu Serif" },
  "IBM Plex Mono": { darwin: "Menlo", win32: "Consolas", linux: "DejaVu Sans Mono" },
  Impact: { linux: "Liberation Sans Narrow" },
};

export const TEXT_FONT_FAMILIES = Object.keys(STAND_INS);

export function resolveExportFontFamily(family: string, platform: string): string {
  const standIns = Object.hasOwn(STAND_INS, family) ? STAND_INS[family] : undefined;
  return standIns?.[platform === "win32" || platform === "linux" ? platform : "darwin"] ?? family;
}

/** For a style sheet. Where a face is missing, ffmpeg takes the system's default, and so does this. */
export const fontStack = (face: string, platform: string): string =>
  `${JSON.stringify(face)}, ${platform === "linux" ? '"DejaVu Sans"' : "system-ui"}, sans-serif`;

/** Only a browser draws these. Some have a plain form, too, but few fonts hold it. */
export const COLOURED_EMOJI = /(?![\d#*©®™])\p{Emoji}|\ufe0f/u;

/** Beyond Latin, Greek, Cyrillic and the usual signs. */
export const RARE_LETTERS = /[\u0530-\u1dff\u20c0-\u20ff\u2400-\u{10ffff}]/u;
