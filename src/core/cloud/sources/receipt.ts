import { cloudEditFingerprint, isSameEdit } from "#contract/editFingerprint.ts";
import { cloudLacks } from "#contract/projectState.ts";
import type { CloudClipProject } from "#contract/service/clips.ts";
import type { ClipChanges, ClipStore } from "#core/library/index.ts";
import {
  type ClipRecord,
  type ExportOrigin,
  exportOriginSchema,
  type ListedClip,
  type Receipt,
} from "#model/clip.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { isNewerDesign } from "#model/layouts/designAge.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { asNoted, receiptOf, receiptsOf, withReceipt } from "#model/receipts.ts";
import { sameData } from "#model/sameData.ts";
import { asPlaced } from "../project/placedBoxes.ts";

/**
 * The fields by which the latest record notes that `published` was saved as `project`; undefined when that is not its
 * project. A cloud export may have saved an older design than its `layout`.
 */
export function receiptAfterSave(
  latest: ClipRecord,
  published: ClipRecord,
  project: CloudClipProject,
  accountId: string,
  layout?: ClipLayout,
): Partial<ClipRecord> | undefined {
  const { cloudSource } = latest;
  const { revision } = project;
  const saved = project.recipe as { layout?: ClipLayout };
  if (cloudSource) {
    const movedOn = (cloudSource.projectRevision ?? 0) > revision;
    if (cloudSource.accountId !== accountId || !hasRecordingsOf(latest, project) || movedOn) return undefined;
  }
  const savedEditFingerprint = cloudEditFingerprint(published);
  const localEditsPending = !isSameEdit(cloudEditFingerprint(latest), savedEditFingerprint);
  const latestProjectRevision = Math.max(revision, cloudSource?.latestProjectRevision ?? 0);
  return {
    ...(cloudSource && { cloudSource: { ...cloudSource, projectRevision: revision, latestProjectRevision } }),
    ...withReceipt(latest, {
      ...{ accountId, revision, savedEditFingerprint, localEditsPending },
      savedAt: new Date().toISOString(),
      ...publicAfter(latest, project, accountId, published),
      isStale: layout && saved.layout && isNewerDesign(layout, saved.layout),
    }),
  };
}

/**
 * A text that is equal for equal edits. A project that was saved without its camera does not tell whether that has
 * sound; then `camera`, the clip on this computer, does.
 */
export const editFingerprintOf = (
  { recipe }: Pick<CloudClipProject, "recipe">,
  camera?: Pick<ClipRecord, "webcamHasAudio">,
): string => {
  const saved = recipe as { clip: ClipRecord; layout?: { id: string } };
  const clip = { ...asPlaced(saved.clip), layoutId: saved.layout?.id };
  return cloudEditFingerprint(camera ? { ...clip, webcamHasAudio: camera.webcamHasAudio } : clip);
};

/** Whether a clip that came from the cloud has downloaded the very recordings of this project. */
export const hasRecordingsOf = ({ cloudSource }: ClipRecord, { source, camera }: CloudClipProject): boolean =>
  cloudSource?.sourceSha256 === source.sha256 && cloudSource.cameraSha256 === camera?.sha256;

/** The receipts of a clip that is being edited: each tells whether its cloud library has the new edit. */
export function receiptsAfterEdit(
  before: ClipRecord,
  edit: Partial<Pick<ClipRecord, "userEdit" | "autoEdit" | "template">>,
  accountId: string | null | undefined,
): Pick<ClipRecord, "cloudProject"> {
  const fingerprint = cloudEditFingerprint({ ...before, ...edit });
  if (fingerprint === cloudEditFingerprint(before)) return {};
  const receipts = receiptsOf(before);
  if (accountId && !receiptOf(before, accountId)) receipts.push({ accountId, localEditsPending: true });
  const isPending = ({ savedEditFingerprint }: Receipt) => !isSameEdit(fingerprint, savedEditFingerprint);
  return asNoted(receipts.map((receipt) => ({ ...receipt, localEditsPending: isPending(receipt) })));
}

/** Whether the account's cloud library has a project of the clip, which is shown through this layout. */
export const isSavedWith = (layoutId: string, accountId: string | null) => (clip: ListedClip) =>
  receiptOf(clip, accountId)?.revision !== undefined && effectiveEdit(clip).layoutId === layoutId;

/**
 * The layout has a new design, which the cloud's projects of its clips lack. They are saved anew, but still give way to a
 * newer edit. A design that has come from another computer is saved there with the clips that were recorded there.
 */
export async function noteRedesign(
  { store, clips }: { store: Pick<ClipStore, "listClips">; clips: Pick<ClipChanges, "apply"> },
  layoutId: string,
  accountId: string | null,
  isFromElsewhere = false,
): Promise<void> {
  const isSaved = isSavedWith(layoutId, accountId);
  const isSavedWithIt = (clip: ListedClip) => isSaved(clip) && !(clip.cloudSource && isFromElsewhere);
  const note = (clip: ClipRecord) => {
    const receipt = receiptOf(clip, accountId);
    return receipt && withReceipt(clip, { ...receipt, isStale: true });
  };
  await Promise.all(store.listClips(isSavedWithIt).map(({ id }) => clips.apply(id, note)));
}

/**
 * The clip with a note of what its public video was made from, to be saved as its project: by that, other computers know
 * whether the video is older than the clip. It travels in the plan, as the service refuses a new field beside that.
 */
export const telling = <Clip extends Pick<ClipRecord, "autoEdit">>(
  posted: ExportOrigin | undefined,
  clip: Clip,
): Clip => (clip.autoEdit ? { ...clip, autoEdit: Object.assign({ ...clip.autoEdit }, { posted }) } : clip);

const postedIn = (project: Pick<CloudClipProject, "recipe"> | null): ExportOrigin | undefined =>
  exportOriginSchema.safeParse(
    (project?.recipe as { clip: { autoEdit?: { posted?: unknown } } } | undefined)?.clip.autoEdit?.posted,
  ).data;

/**
 * What the receipt tells of the clip's public video once this project is known. That may be from before this computer's last post,
 * unless it was saved from the clip as `published`, which told of that.
 */
export function publicAfter(
  latest: ClipRecord,
  project: Pick<CloudClipProject, "recipe"> | null,
  accountId: string | null,
  published?: ClipRecord,
): Pick<Receipt, "posted" | "isPostNews"> {
  const { posted, isPostNews } = receiptOf(latest, accountId) ?? {};
  if (!isPostNews) return { posted: postedIn(project) };
  const sent = published && receiptOf(published, accountId);
  return { posted, isPostNews: !(sent?.isPostNews && sameData(sent.posted, posted)) };
}

/** The clip was posted here. Its project is saved anew where it does not tell that. */
export function withPost(
  clip: ClipRecord,
  post: { posted_video: string | null; posted_origin: ExportOrigin | null } | null,
  accountId: string | null,
): Partial<ClipRecord> {
  const posted = post?.posted_origin ?? undefined;
  const receipt = receiptOf(clip, accountId);
  if (!receipt?.revision || !post?.posted_video || sameData(posted, receipt.posted)) return {};
  return withReceipt(clip, { ...receipt, posted, isPostNews: true });
}

/** Whether the cloud's project of the clip is to be saved anew, though nobody has edited the clip. */
export const hasStaleProject = (clip: ListedClip, accountId: string | null): boolean => {
  const { revision, isStale = false, isPostNews = false } = receiptOf(clip, accountId) ?? {};
  return revision !== undefined && (isStale || isPostNews);
};

/** The newest version of the clip's project that this computer has had. */
export const revisionOf = (clip: ClipRecord, accountId: string | null): number | undefined =>
  receiptOf(clip, accountId)?.revision ?? clip.cloudSource?.projectRevision;

/** Whether the clip's receipt names the edit that was saved last. */
export function namesEdit(clip: ClipRecord, accountId: string | null): boolean {
  const { revision, savedEditFingerprint } = receiptOf(clip, accountId) ?? {};
  return revision !== undefined || savedEditFingerprint !== undefined;
}

/**
 * Whether the cloud's project still holds the edit that this clip's was made on, whichever revision that has: a copy that
 * was deleted and uploaded again counts them anew.
 */
export function isMadeOn(project: CloudClipProject, clip: ClipRecord, accountId: string | null): boolean {
  const saved = receiptOf(clip, accountId)?.savedEditFingerprint;
  // Where the edit was taken with another layout or voice, the number is all that is known.
  return saved === undefined
    ? revisionOf(clip, accountId) === project.revision
    : isSameEdit(editFingerprintOf(project, clip), saved);
}

/**
 * Whether the project holds another edit than the one that was saved here last, and an older one than the clip. Of two that
 * were made at the same time, the one that does not say whether the trader is heard is older.
 */
export function isOlderEdit(project: CloudClipProject, clip: ClipRecord, accountId: string): boolean {
  const { clip: theirs } = project.recipe as { clip: ClipRecord };
  const timeOf = ({ userEdit }: ClipRecord) => userEdit?.updatedAt ?? "";
  const hasOlderVoice = theirs.autoEdit?.isVoiced === undefined && clip.autoEdit?.isVoiced !== undefined;
  return (
    namesEdit(clip, accountId) &&
    (timeOf(clip) > timeOf(theirs) || (timeOf(clip) === timeOf(theirs) && hasOlderVoice)) &&
    !isMadeOn(project, clip, accountId)
  );
}

export interface AnsweredProject {
  project: CloudClipProject;
  /** A cloud export that began on this computer has saved it. */
  isOurExport: boolean;
  /** Though this computer had one of a higher number: the clip was deleted in the cloud, and uploaded again. */
  isNewest: boolean;
  /** The clip's receipt when the cloud was asked. */
  askedWith: Receipt | undefined;
}

/** Whether this computer has saved the clip since it had the earlier receipt. A new design of its layout is no save. */
export const hasSavedSince = (earlier: Receipt | undefined, latest: Receipt | undefined): boolean =>
  earlier?.revision !== latest?.revision ||
  (earlier?.savedEditFingerprint !== latest?.savedEditFingerprint &&
    latest?.savedEditFingerprint !== undefined);

/**
 * How the clip on this computer stands to the project in its account's library: it holds that version, an older or a
 * newer one, or an edit of its own, which may be of recordings that the cloud has replaced. An edit that is to give way
 * to the latest version counts for nothing. A version that this computer's own export has saved is no news: the clip may
 * have been edited since that began.
 */
export function standingTo(
  { project, isOurExport, isNewest, askedWith }: AnsweredProject,
  clip: ClipRecord,
  accountId: string,
  takeLatest = false,
): "same" | "older" | "newer" | "edited" | "edited-before" {
  const revision = revisionOf(clip, accountId) ?? 0;
  const isLate = hasSavedSince(askedWith, receiptOf(clip, accountId));
  if (isLate || (project.revision < revision && !isNewest)) return "newer";
  // A clip that was never downloaded has no edit of its own.
  const isHere = !clip.cloudSource || clip.cloudSource.sourceSha256 !== undefined;
  if (isHere && !takeLatest && (isOurExport || cloudLacks(clip, accountId) === "edit"))
    return clip.cloudSource && !hasRecordingsOf(clip, project) ? "edited-before" : "edited";
  return revision === project.revision && isMadeOn(project, clip, accountId) ? "same" : "older";
}
