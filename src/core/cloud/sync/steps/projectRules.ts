import { isSameEdit } from "#contract/editFingerprint.ts";
import type { CloudClipProject } from "#contract/service/clips.ts";
import { canonicalJson } from "#model/canonicalJson.ts";
import { isRecord } from "#model/isRecord.ts";
import { isNewerDesign } from "#model/layouts/designAge.ts";
import { originalSourceFingerprint } from "../../project/inputs.ts";
import { designOf, type RecordedMedia, recordedMediaOf } from "../../project/recipe.ts";
import type { CloudRenderRecipe } from "../../project/recipeSchema.ts";
import { editFingerprintOf } from "../../sources/receipt.ts";
import type { PreparedCloudProject } from "../../sources/uploadSource.ts";
import { refusal } from "../../storage/uploadError.ts";

/** A save that the trader asked for. */
export interface ExplicitSave {
  /** The revision that the edit was made on. */
  expectedRevision?: number | undefined;
  /** Overwrite whatever revision is the newest. */
  replaceLatest?: boolean | undefined;
  /**
   * The edits that this computer is exporting in the cloud. The service saves each as the newest version before its video
   * is here.
   */
  exporting?: readonly string[] | undefined;
  /** Answers false once the trader has taken the clip out of the cloud, be it back there since. */
  isWanted?: () => boolean;
}

/** Another device has saved a newer version. */
export class ProjectConflict extends Error {
  constructor(
    message: string,
    readonly latestRevision: number,
  ) {
    super(message);
  }
}

/** The version in the cloud has a newer design of the clip's layout. It has to come here first, whichever edit is to stay. */
export class DesignConflict extends ProjectConflict {}

/**
 * A download that has outlived its cloud copy is joined, while the clip's own computer has fragments. Where the other one has
 * uploaded its recording anew, an edit is saved on that.
 */
export function onRecordingOf(
  existing: CloudClipProject,
  prepared: PreparedCloudProject,
): PreparedCloudProject {
  const { clip: theirs } = existing.recipe as CloudRenderRecipe;
  const { clip: ours } = prepared.recipe;
  const isJoinedElsewhere =
    (theirs.segments.length === 0) !== (ours.segments.length === 0) &&
    theirs.durationSeconds === ours.durationSeconds &&
    theirs.webcamOffsetSeconds === ours.webcamOffsetSeconds &&
    !theirs.webcamPath === !ours.webcamPath;
  if (!isJoinedElsewhere) return prepared;
  const recipe = { ...prepared.recipe, clip: { ...ours, ...recordedMediaOf(theirs) } };
  return { ...prepared, recipe, inputs: existing.inputs as PreparedCloudProject["inputs"] };
}

export type SavePlan =
  | { type: "already-saved"; project: CloudClipProject }
  | { type: "save"; expectedRevision: number; recordingsOf: CloudClipProject | null };

/**
 * How the project that is to be saved relates to the one in the cloud; throws when it may not replace that one.
 * `isMadeOn` tells whether it was made on that one's edit.
 */
export function planSave(
  prepared: Pick<PreparedCloudProject, "recipe" | "inputs" | "reuse">,
  existing: CloudClipProject | null,
  isMadeOn: (existing: CloudClipProject) => boolean,
  explicit?: ExplicitSave,
): SavePlan {
  const { reuse } = prepared;
  const same = existing && sourceFingerprint(existing) === sourceFingerprint(prepared) ? existing : null;
  const reusable =
    same?.source.sha256 === reuse?.sourceSha256 && same?.camera?.sha256 === reuse?.cameraSha256;
  if (explicit && !same)
    throw new Error("The original cloud recording changed. Reopen the latest version before saving edits.");
  if (reuse && !reusable)
    throw explicit
      ? new Error("The original cloud recording changed. Reopen it before saving edits.")
      : refusal(
          "The cloud recording changed. Reopen it before syncing these edits; its originals will not be uploaded again.",
        );
  // The cloud copy was deleted, or there never was one: whatever revision this computer remembers, the next is the
  // first.
  if (!existing) return { type: "save", expectedRevision: 0, recordingsOf: null };
  if (same && contentOf(same) === contentOf(prepared)) return { type: "already-saved", project: same };

  const { revision } = existing;
  if (hasNewerDesign(existing, prepared))
    throw new DesignConflict(
      "This clip's layout was changed on another device. Reopen the clip before saving these edits.",
      revision,
    );
  const isOurExport = explicit?.exporting?.some((edit) => isSameEdit(edit, editFingerprintOf(existing)));
  if (!explicit?.replaceLatest && !isOurExport && !isMadeOn(existing))
    throw new ProjectConflict(
      "This project was edited on another device. Review the newer cloud version before replacing it.",
      revision,
    );
  return { type: "save", expectedRevision: revision, recordingsOf: same };
}

function hasNewerDesign(existing: ProjectContent, prepared: ProjectContent): boolean {
  const [theirs, ours] = [existing, prepared].map(({ recipe }) => (recipe as CloudRenderRecipe).layout);
  return theirs !== undefined && theirs.id === ours?.id && isNewerDesign(theirs, ours);
}

interface ProjectContent {
  recipe: unknown;
  inputs: readonly unknown[];
}

export function sourceFingerprint({ recipe, inputs }: ProjectContent): string {
  const clip = isRecord(recipe) && isRecord(recipe.clip) ? recipe.clip : {};
  return originalSourceFingerprint(clip as RecordedMedia, inputs);
}

/** What another computer would open. The settings of the last export are no part of it. */
function contentOf({ recipe, inputs }: ProjectContent): string {
  const { clip, template, layout } = recipe as CloudRenderRecipe;
  const userEdit = clip.userEdit && { ...clip.userEdit, selectedLayoutId: undefined };
  return canonicalJson({ clip: { ...clip, userEdit }, template, layout: layout && designOf(layout), inputs });
}
