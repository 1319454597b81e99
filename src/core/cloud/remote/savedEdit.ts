import { CARRIED_FIELDS, cloudEditFingerprint, isSameEdit } from "#contract/editFingerprint.ts";
import { cloudLacks } from "#contract/projectState.ts";
import type { CloudClipProject } from "#contract/service/clips.ts";
import { parseTime } from "#core/common/index.ts";
import { laterLook } from "#core/library/index.ts";
import { type ClipRecord, clipSchema } from "#model/clip.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { withNotedLook } from "#model/exporting/exportFreshness.ts";
import { withVoice } from "#model/exporting/voice.ts";
import { renamedTo } from "#model/instruments.ts";
import { isNewerDesign } from "#model/layouts/designAge.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { receiptOf, withReceipt } from "#model/receipts.ts";
import { NO_SYMBOL } from "#model/trade.ts";
import { EM_DASH } from "#model/tradeFigures.ts";
import { knownTicker, withLatestTickers } from "#model/trades.ts";
import { asPlaced } from "../project/placedBoxes.ts";
import { designOf, parseCloudProjectRecipe } from "../project/recipe.ts";
import { CLOUD_CLIP_FIELDS, type CloudRenderRecipe } from "../project/recipeSchema.ts";
import { INVALID_DETAILS, PROJECT_DEADLINE_MS, readCloudProject } from "../project/savedProject.ts";
import {
  type AnsweredProject,
  editFingerprintOf,
  hasSavedSince,
  isOlderEdit,
  noteRedesign,
  publicAfter,
  revisionOf,
} from "../sources/receipt.ts";
import type { AccountClips } from "./accountClips.ts";

/** Reads edits that were saved in the cloud, and brings them into the records on this computer. */

export const OLDER_VERSION = "The cloud returned an older saved version. Retry to load the latest edit.";

/** Fields that describe the recording itself, and so are not taken from a saved edit. */
const SOURCE_FIELDS: readonly string[] = [
  ...["id", "openedAt", "closedAt", "durationSeconds", "segments", "hasGaps"],
  ...["rawPath", "webcamPath", "recordedSize", "status"],
];
const EDIT_FIELDS = CLOUD_CLIP_FIELDS.filter((field) => !SOURCE_FIELDS.includes(field));

export interface SavedEdit extends AnsweredProject {
  recipe: CloudRenderRecipe;
  /** The recipe's clip as a record that the library can read again; its paths are input references. */
  clip: ClipRecord;
}

/**
 * Reads the clip's newest saved edit, and settles what follows from it: if it has replaced a younger edit of this computer,
 * that is saved again. The layout's newest design is taken over here, and so is a voice that was left out.
 */
export async function settledEdit(
  owned: AccountClips,
  id: string,
  signal: AbortSignal,
  totalTimeoutMs = PROJECT_DEADLINE_MS,
): Promise<SavedEdit> {
  const saved = await readSavedEdit(owned, id, signal, totalTimeoutMs);
  if (!saved.isOurExport && (await savedAgain(owned, saved)))
    return settledEdit(owned, id, signal, totalTimeoutMs);
  const { store, clips, layouts } = owned.use;
  const { layout } = saved.recipe;
  const known = store.getClip(id);
  // A sync program may have brought the edit without its layout.
  const isNamed = known && effectiveEdit(known).layoutId === layout?.id;
  if (layout && (isNamed || layouts.getLayout(layout.id))) await importLayout(owned, saved);
  if (store.getListedClip(id))
    await clips.apply(id, (latest) =>
      lacksVoice(latest, saved.clip) && cloudLacks(latest, owned.accountId) !== "nothing"
        ? { autoEdit: withVoice(latest, false) }
        : undefined,
    );
  return saved;
}

/** Only reads. */
async function readSavedEdit(
  owned: AccountClips,
  id: string,
  signal: AbortSignal,
  totalTimeoutMs: number,
): Promise<SavedEdit> {
  const receipt = () => {
    const clip = owned.use.store.getClip(id);
    return clip && receiptOf(clip, owned.accountId);
  };
  const askedWith = receipt();
  const project = await readCloudProject(owned.use.account.api, id, { signal, totalTimeoutMs });
  owned.assertOwner();
  // The answer may be older than what this computer has saved while it was on its way.
  if (hasSavedSince(askedWith, receipt())) return readSavedEdit(owned, id, signal, totalTimeoutMs);
  const recipe = readRecipe(project.recipe);
  const carried = Object.fromEntries(CARRIED_FIELDS.map((field) => [field, recipe.clip.autoEdit?.[field]]));
  const symbol = recipe.clip.symbol === EM_DASH ? NO_SYMBOL : recipe.clip.symbol;
  const clip = clipSchema.safeParse({ ...asPlaced(recipe.clip), ...carried, symbol }).data;
  if (project.clip_id !== id || project.recipe_version !== 1 || clip?.id !== id)
    throw new Error(INVALID_DETAILS);
  const exported = await owned.use.exports?.unsettledEdits(id);
  const isOurExport = exported?.some((edit) => isSameEdit(edit, editFingerprintOf(project))) ?? false;
  return {
    ...{ project, recipe, clip, isOurExport, askedWith },
    isNewest: await isNewest(owned, project, signal),
  };
}

/** A cloud export asks for the newest edit at most so long before it is ordered. */
const ORDERING_MS = 30_000;

/**
 * A cloud export saves the edit that it began with over whatever was saved since, and a copy that was deleted may be uploaded
 * again from a computer that had an older edit. Where a younger one of this computer was replaced so, the clip is saved once
 * more, with what was edited since: nothing else is left of that. A voice that was left out there stays out. Answers whether
 * it was.
 */
async function savedAgain(
  { accountId, use }: AccountClips,
  { project, clip: saved }: SavedEdit,
): Promise<boolean> {
  const { clip_id: id, source_job_id: jobId, revision: expectedRevision } = project;
  const clip = use.store.getClip(id);
  if (!clip || !isOlderEdit(project, clip, accountId)) return false;
  const beganAt = (jobId && (await use.exports?.beganAt(jobId))) || Number.POSITIVE_INFINITY;
  const isReplaced = (latest: ClipRecord) =>
    isOlderEdit(project, latest, accountId) &&
    // Another copy counts its versions anew.
    (expectedRevision < (receiptOf(latest, accountId)?.revision ?? Number.POSITIVE_INFINITY) ||
      beganAt - ORDERING_MS < (parseTime(receiptOf(latest, accountId)?.savedAt) ?? 0));
  if (!isReplaced(clip)) return false;
  await use.clips.apply(id, (latest) =>
    isReplaced(latest)
      ? {
          ...withReceipt(latest, {
            ...{ accountId, revision: expectedRevision, localEditsPending: true },
            savedEditFingerprint: editFingerprintOf(project, latest),
          }),
          ...(lacksVoice(latest, saved) && { autoEdit: withVoice(latest, false) }),
        }
      : undefined,
  );
  // What cannot be saved now is shown as an edit that is not saved.
  await use.account.cloud.saveProjectEdits(id, { expectedRevision }).catch(() => {});
  return true;
}

async function isNewest(
  { accountId, use }: AccountClips,
  { clip_id, revision }: CloudClipProject,
  signal: AbortSignal,
): Promise<boolean> {
  const known = use.store.getClip(clip_id);
  if (!known || revision >= (revisionOf(known, accountId) ?? 0)) return true;
  const record = await use.account.api.call((client) => client.getClip(clip_id, { signal }));
  return record.project_revision === revision;
}

/** A newer version of the application may have saved what this one does not know. */
function readRecipe(saved: unknown): CloudRenderRecipe {
  try {
    return parseCloudProjectRecipe(saved);
  } catch (cause) {
    throw new Error(INVALID_DETAILS, { cause });
  }
}

/** What a clip that is not downloaded notes of its edit's layout. */
export function savedLayoutOf({
  recipe: { layout },
}: Pick<SavedEdit, "recipe">): NonNullable<ClipRecord["cloudSource"]>["savedLayout"] {
  return layout ? { id: layout.id, name: layout.name, updatedAt: layout.updatedAt } : null;
}

/**
 * What travels with the edit: which trades the clip shows, and whether somebody has to look at it first. Not every project
 * tells what is known here, and none tells the tickers that were typed since.
 */
export const carriedFactsOf = ({ clip }: SavedEdit, known: ClipRecord): Partial<ClipRecord> => ({
  ...Object.fromEntries(CARRIED_FIELDS.map((field) => [field, clip[field] ?? known[field]])),
  ...(clip.merge && known.merge && { merge: withLatestTickers(clip.merge, known.merge) }),
  ...{ awaitsLook: known.awaitsLook, lookedAt: known.lookedAt, ...laterLook(clip, known) },
});

/**
 * Answers the edit's layout as it is here, after its design has come here if that is newer: what was removed from a layout
 * anywhere does not come back. Nor does a layout that was deleted here.
 */
export async function importLayout(owned: AccountClips, saved: SavedEdit): Promise<ClipLayout | undefined> {
  const theirs = saved.recipe.layout;
  if (!theirs) return undefined;
  const { store, clips, layouts } = owned.use;
  owned.assertOwner();
  if (layouts.wasDeleted(theirs.id)) return undefined;
  const ours = layouts.getLayout(theirs.id) ?? importedBefore(owned, theirs);
  if (ours && !isNewerDesign(theirs, ours)) return ours;
  const id = ours?.id ?? theirs.id;
  const payload = await layouts.saveLayout({ ...theirs, id }, theirs.updatedAt);
  owned.send({ type: "layouts-changed", payload });
  if (ours && designOf(ours) !== designOf(theirs))
    await noteRedesign({ store, clips }, id, owned.accountId, true);
  return layouts.getLayout(id);
}

/**
 * Up to schema 4 of the library, a layout that had come with a clip was saved under that clip's name. It is known again by
 * its looks.
 */
function importedBefore(
  { use: { store, layouts } }: AccountClips,
  theirs: ClipLayout,
): ClipLayout | undefined {
  const [, clipId] = /^cloud-([0-9a-f-]{36})-\d+$/i.exec(theirs.id) ?? [];
  const clip = clipId && store.getClip(clipId);
  const layoutId = clip && effectiveEdit(clip).layoutId;
  const original = layoutId ? layouts.getLayout(layoutId) : undefined;
  if (original?.name === theirs.name) return original;
  return layouts.getLayouts().find((each) => designOf(each) === designOf(theirs));
}

/** The facts of the trade that a saved edit tells and this computer lacks. Nothing of the edit itself is among them. */
export const factsLackedBy = (known: ClipRecord, { clip }: SavedEdit): Partial<ClipRecord> =>
  Object.fromEntries(
    EDIT_FIELDS.filter(
      (field) => known[field] === undefined && field !== "userEdit" && field !== "autoEdit",
    ).map((field) => [field, clip[field]]),
  );

/** Whether the voice was left out of the other edit, and this one does not know it. It stays out. */
export const lacksVoice = (one: ClipRecord, other: ClipRecord): boolean =>
  one.autoEdit?.isVoiced === undefined && other.autoEdit?.isVoiced === false;

/** The fields that make a record hold the saved edit, with the receipt that says so. */
export function fieldsOfSavedEdit(
  { accountId, use }: AccountClips,
  { project, recipe, clip }: SavedEdit,
  layout: ClipLayout | undefined,
  known: ClipRecord,
): Partial<ClipRecord> {
  // A layout that is missing here or there stays named. It may hide a part of the recording, so no video is made without it.
  const savedId = recipe.layout?.id ?? clip.userEdit?.selectedLayoutId;
  const isVoiceNews = lacksVoice(clip, known) || cloudLacks(known, accountId) === "voice";
  const isVoiced = isVoiceNews ? known.autoEdit?.isVoiced : undefined;
  const layoutId = layout?.id ?? savedId;
  const edit = {
    ...Object.fromEntries(EDIT_FIELDS.map((field) => [field, clip[field]])),
    ...(isVoiced !== undefined && { autoEdit: withVoice(clip, isVoiced) }),
    ...(knownTicker(known) && renamedTo(known.symbol, clip)),
    template: recipe.template,
    layoutId,
    userEdit: clip.userEdit && { ...clip.userEdit, selectedLayoutId: layoutId },
  };
  const isSame = layoutId === savedId && isVoiced === undefined;
  const isStale = !isSame || (layout && recipe.layout && isNewerDesign(layout, recipe.layout));
  return {
    ...edit,
    ...withNotedLook(known, use.layouts.getLayouts()),
    ...withReceipt(known, {
      accountId,
      revision: project.revision,
      savedEditFingerprint: isSame ? cloudEditFingerprint({ ...clip, ...edit }) : undefined,
      localEditsPending: false,
      ...publicAfter(known, project, accountId),
      isStale: isStale ?? false,
    }),
  };
}
