import { createHash } from "node:crypto";

/** As 64 lower-case hexadecimal digits. */
export const sha256Of = (content: string | Uint8Array): string =>
  createHash("sha256").update(content).digest("hex");

/** Marks a file that is kept outside a clip's folder as this clip's. */
export const markOfClip = (clipId: string): string => sha256Of(clipId).slice(0, 20);
