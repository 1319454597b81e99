import { type ClipRecord, cameToBe } from "../clip.ts";
import { asEdited } from "../trades.ts";
import type { ExportResolutionOutcome } from "./exportSettings.ts";

export interface ExportNameInput {
  symbol: string | undefined;
  closedAt: string | undefined;
  /** The template's id or the layout's name, with "-2", "-3" and so on behind it when the plain name is taken. */
  variant: string | undefined;
  resolution: Pick<ExportResolutionOutcome, "applied" | "width" | "height">;
}

export function buildExportFileName({ symbol, closedAt, variant, resolution }: ExportNameInput): string {
  const size =
    resolution.applied === "source" ? `${resolution.width}x${resolution.height}` : `${resolution.applied}p`;
  const parts = [
    sanitizeFileNamePart(symbol, "clip"),
    sanitizeFileNamePart(closedAt?.replace(/[:.]/g, "-"), "undated"),
    sanitizeFileNamePart(variant, "export"),
    sanitizeFileNamePart(size, "size"),
  ];
  return `${parts.join("-")}.mp4`;
}

/** What tells a clip's exports from those of others. A merged clip's are named after the first trade that they play. */
export const nameFacts = (clip: ClipRecord): Pick<ExportNameInput, "symbol" | "closedAt"> => ({
  symbol: asEdited(clip).symbol,
  closedAt: cameToBe(clip),
});

/** Videos that the cloud rendered bear the mark of their request. */
export const cloudExportName = (name: string, requestMark: string): string =>
  name.replace(/\.mp4$/, `-cloud-${requestMark}.mp4`);

const MAX_PART_LENGTH = 64;

/** A long part loses letters before its copy number, so that numbered names stay apart. */
function sanitizeFileNamePart(value: string | undefined, fallback: string): string {
  const clean = (value ?? "")
    .replace(/[^A-Za-z0-9_-]+/g, "-")
    .replace(/-{2,}/g, "-")
    .replace(/^-|-$/g, "");
  if (clean.length <= MAX_PART_LENGTH) return clean || fallback;
  const copyNumber = /-\d{1,3}$/.exec(clean)?.[0] ?? "";
  return clean.slice(0, MAX_PART_LENGTH - copyNumber.length) + copyNumber;
}
