import { extname, isAbsolute, resolve } from "node:path";

/** Every path passes one of these checks before it is placed in an argument list of ffmpeg or ffprobe. */

export const MEDIA_EXTENSIONS = [".mp4", ".m4s", ".m4v", ".mov"] as const;
export const CAMERA_EXTENSIONS = [...MEDIA_EXTENSIONS, ".webm", ".mkv"] as const;

export function assertSafeAbsolutePath(path: unknown, label: string): asserts path is string {
  if (typeof path !== "string" || !path.trim()) throw new TypeError(`${label} must be a non-empty path`);
  if (hasLineBreakOrNul(path)) throw new TypeError(`${label} contains an unsafe control character`);
  if (!isAbsolute(path)) throw new TypeError(`${label} must be absolute`);
}

export const hasLineBreakOrNul = (text: string): boolean => /[\r\n\0]/.test(text);

export function assertSafeAbsoluteMediaPath(
  path: unknown,
  label: string,
  allowed: readonly string[] = MEDIA_EXTENSIONS,
): asserts path is string {
  assertSafeAbsolutePath(path, label);
  if (!allowed.includes(extname(path).toLowerCase()))
    throw new TypeError(`${label} must point to a media file (${allowed.join(", ")})`);
}

export function assertSafeAbsoluteMp4Path(path: unknown, label: string): asserts path is string {
  assertSafeAbsolutePath(path, label);
  if (extname(path).toLowerCase() !== ".mp4") throw new TypeError(`${label} must point to an MP4 file`);
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what it looks for
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;

/** The folder as a normal absolute path; refuses one that could lead elsewhere than it reads. */
export function assertSafeExportDirectory(directory: string): string {
  if (!directory.trim()) throw new TypeError("Export folder must be a non-empty path");
  if (CONTROL_CHARACTER.test(directory))
    throw new TypeError("Export folder contains an unsafe control character");
  if (!isAbsolute(directory)) throw new TypeError("Export folder must be absolute");
  if (directory.split(process.platform === "win32" ? /[\\/]/ : "/").includes(".."))
    throw new TypeError("Export folder must not contain a parent-directory segment");
  return resolve(directory);
}
