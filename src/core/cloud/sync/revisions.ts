import { sha256Of } from "#core/common/index.ts";
import { canonicalJson } from "#model/canonicalJson.ts";
import type { ClipRecord } from "#model/clip.ts";
import { cloudFingerprint } from "../facts/clipRequests.ts";

/** Names for versions of a clip, by which the journal knows what was sent. They are stored: keep their form. */

export const exportRevision = (clip: ClipRecord): string | null =>
  clip.lastExport?.completedAt ?? clip.exportPath ?? null;

export function projectRevision(clip: ClipRecord, mediaTracks: boolean): string {
  const { userEdit, autoEdit, template, layoutId, lastExport, merge } = clip;
  const edit = [userEdit, autoEdit, template, layoutId, lastExport?.settings];
  // A merged clip whose project lacks its trades is to be saved anew.
  const typed = merge?.parts.flatMap(({ symbol, symbolEditedAt }) => (symbolEditedAt ? symbol : [])) ?? [];
  const trades = merge ? [merge.mergedAt, ...typed] : [];
  const state = canonicalJson([
    cloudFingerprint(clip),
    ...edit,
    exportRevision(clip),
    mediaTracks,
    ...trades,
  ]);
  return sha256Of(state);
}
