import type { ClipVaultInfo } from "#model/clip.ts";
import { describeError, exists, isNodeError } from "../common/index.ts";

/** What bringing a clip's footage into its folder tells the user. */

export interface AdoptionCounts {
  copiedFiles: number;
  copiedBytes: number;
  presentFiles: number;
  presentBytes: number;
}

export function describeAdoption(vault: ClipVaultInfo, fragments: number, counts: AdoptionCounts): string {
  const megabytes = (counts.copiedBytes / 1_000_000).toFixed(1);
  const camera = vault.cameraCopied ? " and its camera recording" : "";
  const sentences = [
    `Copied ${counts.copiedFiles} file(s) covering ${fragments} fragment(s), ${megabytes} MB${camera}, ` +
      `into ${vault.directory}. The originals were left untouched.`,
  ];
  if (counts.presentFiles > 0)
    sentences.push(`${counts.presentFiles} file(s) were already in the folder and were left as they are.`);
  if (vault.warnings)
    sentences.push(
      `${vault.warnings.length} file(s) could not be copied and still point at their original location.`,
    );
  return sentences.join(" ");
}

export function describeUnreadableSource(path: string, error: unknown): string {
  return isNodeError(error, "ENOENT")
    ? `Velmora could not find ${path}, so nothing was copied and the clip still points at that path: ${describeError(error)}`
    : `Velmora could not read ${path}, so that file was left where it is: ${describeError(error)}`;
}

export async function describeCopyFailure(path: string, error: unknown): Promise<string> {
  const outcome = (await exists(path)) ? "so it was left where it is" : "and the original is no longer there";
  return `Velmora could not copy ${path} into the clip's folder, ${outcome}: ${describeError(error)}`;
}
