import { createHash } from "node:crypto";
import { cloudEditFingerprint } from "#contract/editFingerprint.ts";
import type { ClipRecord } from "#model/clip.ts";
import { cloudFingerprint } from "../facts/clipRequests.ts";
import { canonicalJson } from "../project/canonicalJson.ts";

/** The names by which the journal remembers what was sent. They are stored: keep their form. */

export const exportRevision = (clip: ClipRecord): string | null =>
  clip.lastExport?.completedAt ?? clip.exportPath ?? null;

export function projectRevision(clip: ClipRecord, mediaTracks: boolean): string {
  const { userEdit, autoEdit, template, layoutId, lastExport } = clip;
  const edit = [userEdit, autoEdit, template, layoutId, lastExport?.settings];
  const state = canonicalJson([cloudFingerprint(clip), ...edit, exportRevision(clip), mediaTracks]);
  return createHash("sha256").update(state).digest("hex");
}

/** Edits that the trader has not yet chosen to save to the cloud. */
export function hasPendingEdits(clip: ClipRecord): boolean {
  const saved = clip.cloudProject?.savedEditFingerprint;
  return (
    clip.cloudProject?.localEditsPending || (saved !== undefined && saved !== cloudEditFingerprint(clip))
  );
}
