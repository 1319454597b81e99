import { cloudEditFingerprint } from "#contract/editFingerprint.ts";
import type { CloudClipProject } from "#contract/service/clips.ts";
import type { ClipRecord } from "#model/clip.ts";

/** The latest record with a note that `published` was saved as `project`; undefined when that is not its project. */
export function withProjectReceipt(
  latest: ClipRecord,
  published: ClipRecord,
  project: CloudClipProject,
  accountId: string,
): ClipRecord | undefined {
  const { cloudSource } = latest;
  const { revision } = project;
  if (cloudSource) {
    const movedOn = (cloudSource.projectRevision ?? 0) > revision;
    if (cloudSource.accountId !== accountId || !hasRecordingsOf(latest, project) || movedOn) return undefined;
  }
  const savedEditFingerprint = cloudEditFingerprint(published);
  const localEditsPending = cloudEditFingerprint(latest) !== savedEditFingerprint;
  return {
    ...latest,
    ...(cloudSource && { cloudSource: { ...cloudSource, projectRevision: revision } }),
    cloudProject: { accountId, revision, savedEditFingerprint, localEditsPending },
  };
}

/** Whether a clip that came from the cloud has downloaded the very recordings of this project. */
export const hasRecordingsOf = ({ cloudSource }: ClipRecord, { source, camera }: CloudClipProject): boolean =>
  cloudSource?.sourceSha256 === source.sha256 && cloudSource.cameraSha256 === camera?.sha256;

/** The clip after an edit, with its receipt telling whether the cloud has this edit. */
export function withEditNoted(before: ClipRecord, edited: ClipRecord, accountId: string | null | undefined) {
  const fingerprint = cloudEditFingerprint(edited);
  if (!accountId || fingerprint === cloudEditFingerprint(before)) return edited;
  const receipt = edited.cloudProject?.accountId === accountId ? edited.cloudProject : undefined;
  const localEditsPending = fingerprint !== receipt?.savedEditFingerprint;
  return { ...edited, cloudProject: { ...receipt, accountId, localEditsPending } };
}
