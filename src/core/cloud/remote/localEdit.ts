import { isGone } from "#core/account/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { receiptOf, receiptOfGone } from "#model/receipts.ts";
import { OPENING_DEADLINE_MS } from "../project/savedProject.ts";
import { standingTo } from "../sources/receipt.ts";
import type { AccountClips } from "./accountClips.ts";
import { fieldsOfSavedEdit, importLayout, OLDER_VERSION, settledEdit } from "./savedEdit.ts";

const SAME_LENGTH_SECONDS = 0.25;

/**
 * Brings a newer saved edit to a clip that was recorded here. Its recordings stay, and so do edits not yet saved, unless
 * the latest is to take their place.
 */
export async function refreshLocalEdit(
  owned: AccountClips,
  id: string,
  signal: AbortSignal,
  takeLatest: boolean,
): Promise<ClipRecord> {
  const { accountId } = owned;
  const current = () => {
    const clip = owned.use.store.getClip(id);
    if (!clip || clip.cloudSource || !receiptOf(clip, accountId))
      throw new Error("That saved clip is no longer in this library.");
    return clip;
  };

  const limitMs = takeLatest ? undefined : OPENING_DEADLINE_MS;
  const saved = await settledEdit(owned, id, signal, limitMs).catch((error) =>
    isGone(error) ? undefined : Promise.reject(error),
  );
  const before = current();
  // The clip is no longer synced.
  if (!saved) {
    // Before another computer uploads it anew: this one must not take that copy for its own.
    if (receiptOf(before, accountId)?.revision) await owned.use.account.cloud.noteGone(id).catch(() => {});
    return owned.change(id, receiptOfGone(current(), accountId));
  }
  const standing = () => standingTo(saved, current(), accountId, takeLatest);
  if (standing() === "newer") throw new Error(OLDER_VERSION);
  if (standing() !== "older") return before;
  if (Math.abs(before.durationSeconds - saved.clip.durationSeconds) > SAME_LENGTH_SECONDS)
    throw new Error("The cloud recording changed. Your local recording and edits were kept.");

  const layout = await importLayout(owned, saved);
  signal.throwIfAborted();
  const latest = current();
  if (standing() === "newer") return refreshLocalEdit(owned, id, signal, takeLatest);
  if (standing() !== "older") return latest;
  // A project that was saved without the camera knows nothing of its sound.
  if (latest.webcamPath && !saved.clip.webcamPath) saved.clip.webcamHasAudio = latest.webcamHasAudio;
  const taken = await owned.change(id, fieldsOfSavedEdit(owned, saved, layout, latest));
  // The upload queue tells the cloud only of clips that it has sent.
  if (taken.autoEdit?.isVoiced !== saved.clip.autoEdit?.isVoiced)
    await owned.use.account.cloud
      .saveProjectEdits(id, { expectedRevision: saved.project.revision })
      .catch(() => {});
  // It was deleted here, and the other computers go on showing the clip through it.
  if (saved.recipe.layout && !layout) await owned.use.account.cloud.noteTaken(id, saved.project.revision);
  return taken;
}
