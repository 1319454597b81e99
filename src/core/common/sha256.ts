import { createHash } from "node:crypto";

/** As 64 lower-case hexadecimal digits. */
export const sha256Of = (content: string | Uint8Array): string =>
  createHash("sha256").update(content).digest("hex");
