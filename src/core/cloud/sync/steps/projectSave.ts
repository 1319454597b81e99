import { cloudEditFingerprint } from "#contract/editFingerprint.ts";
import type { CloudClipProject, PutProjectRequest } from "#contract/service/clips.ts";
import { toDesktopApiError } from "#core/account/index.ts";
import { repeat } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { CloudRenderFallback } from "../../project/failures.ts";
import {
  checkedProject,
  findCloudProject,
  PROJECT_DEADLINE_MS,
  readCloudProject,
} from "../../project/savedProject.ts";
import { telling } from "../../sources/receipt.ts";
import { cameraRefusal, type PreparedCloudProject } from "../../sources/uploadSource.ts";
import { refusal, throwIfAborted } from "../../storage/uploadError.ts";
import type { Collaborators } from "../collaborators.ts";
import type { JournalEntry } from "../entry.ts";
import { type Parcel, packed } from "../parcel.ts";
import { projectRevision } from "../revisions.ts";
import { snapshotOf } from "../snapshot.ts";
import {
  type ExplicitSave,
  onRecordingOf,
  ProjectConflict,
  planSave,
  sourceFingerprint,
} from "./projectRules.ts";
import { type TransferTools, transfer } from "./transfer.ts";

/** A clip's editable project: its recipe, and the recordings that another device needs to edit it. */

const CONFLICT_READ_DEADLINE_MS = 10_000;
const MAX_SAVE_ATTEMPTS = 15;
const CONFLICT_PAUSE_MS = 2000;

export async function sendProject(
  use: TransferTools,
  { clipId, mediaTracks, project }: Parcel,
  signal: AbortSignal,
  explicit?: ExplicitSave,
): Promise<CloudClipProject> {
  const { api, journal } = use;
  const recorded = await project.prepare(signal);
  throwIfAborted(signal);
  recorded.assertOwner();
  const existing = await findCloudProject(api, clipId, { signal });
  recorded.assertOwner();
  const joined = existing ? onRecordingOf(existing, recorded) : recorded;
  const clip = telling(project.publicOrigin(existing), joined.recipe.clip);
  const prepared = { ...joined, recipe: { ...joined.recipe, clip } };
  // A clip that never was in the queue gets no entry, which would read as if it had been taken out of the cloud.
  const note = async ({ revision: project_revision }: CloudClipProject) => {
    if (journal.get(clipId))
      await journal.update(clipId, { cloud: { project_fingerprint: project.revision, project_revision } });
  };
  if (existing && project.isMadeOn(existing) && project.isOutdatedBy(existing)) {
    await note(existing);
    return existing;
  }
  const plan = planSave(prepared, existing, project.isMadeOn, explicit);

  let saved: CloudClipProject;
  if (plan.type === "already-saved") saved = plan.project;
  else {
    const { recipe, inputs } = prepared;
    const { source, camera } =
      plan.recordingsOf ?? (await sendRecordings(use, clipId, prepared, mediaTracks, signal));
    const body: PutProjectRequest = {
      recipe_version: 1,
      recipe,
      inputs,
      source_checksum_sha256: source.sha256,
      camera_checksum_sha256: camera?.sha256,
      expected_revision: plan.expectedRevision,
    };
    saved = await putProject(use, clipId, body, { prepared, signal, explicit });
  }
  await prepared.published(saved);
  await note(saved);
  return saved;
}

/** Saves an edit over a project whose recordings are in the cloud already. It uploads none. */
export async function saveProjectEdits(
  use: TransferTools & Pick<Collaborators, "accountId" | "gate" | "clips" | "sources" | "appVersion">,
  clipId: string,
  save: ExplicitSave,
  isUploading: boolean,
): Promise<CloudClipProject> {
  const { gate, clips, journal } = use;
  const { replaceLatest, expectedRevision = 0 } = save;
  if (gate.blockedReason()) throw new Error("Enable cloud sync and reconnect before saving these edits.");
  if (!replaceLatest && !(Number.isSafeInteger(expectedRevision) && expectedRevision >= 1))
    throw new Error("Open the last saved cloud version before saving these edits.");
  if (isUploading)
    throw new Error("Wait for this clip's current cloud upload to finish before saving edits.");
  const clip = clips.getClip(clipId);
  if (!clip) throw new Error("That clip is no longer in the library.");
  const mediaTracks = await keepsCamera(use, clip, gate.mediaTracksConsented());
  const latest = { ...journal.of(clipId), source: "export", project_snapshot: null } as const;
  const parcel = packed(use, clip, latest, mediaTracks);
  const saved = await sendProject(use, parcel, new AbortController().signal, save).catch((error) => {
    throw error instanceof CloudRenderFallback ? new Error(error.reason) : error;
  });
  // A cloud export that is under way here replaces this edit. Then it is saved again, whatever the clip shows by then.
  const project_snapshot = save.exporting?.length ? snapshotOf(clip) : null;
  // The record's new version is none that a post has given it.
  const post_asked = journal.of(clipId).post_asked && "";
  // An older edit that still waits for its upload must not overwrite this one. A new entry of a clip that was recorded here
  // would read as if it had been taken out of the cloud.
  if (journal.get(clipId) || (project_snapshot && clip.cloudSource))
    await journal.update(clipId, { project_snapshot, post_asked });
  return saved;
}

/** Whether the edit is saved with its camera, as its recordings were uploaded. The consent may have changed since. */
async function keepsCamera({ api }: TransferTools, clip: ClipRecord, consented: boolean): Promise<boolean> {
  if (!clip.webcamPath) return consented;
  const isInCloud = Boolean((await findCloudProject(api, clip.id))?.camera);
  if (isInCloud && !consented) throw cameraRefusal();
  return isInCloud;
}

/** What the journal knows of the clip's last save, for a clip that has no receipt of it. */
export function savedProjectBaseline(entry: JournalEntry, clip: ClipRecord) {
  if (entry.cloud.project_fingerprint === null || entry.cloud.project_revision === null) return undefined;
  const unchanged = entry.cloud.project_fingerprint === projectRevision(clip, entry.media_tracks_included);
  return {
    revision: entry.cloud.project_revision,
    ...(unchanged && { savedEditFingerprint: cloudEditFingerprint(clip) }),
    localEditsPending: !unchanged,
  };
}

/** What has arrived is noted in the journal, and is not sent again after an interruption. */
async function sendRecordings(
  use: TransferTools,
  clipId: string,
  prepared: PreparedCloudProject,
  includeMediaTracks: boolean,
  signal: AbortSignal,
): Promise<{ source: { sha256: string }; camera?: { sha256: string } }> {
  const { journal } = use;
  const project_source_fingerprint = sourceFingerprint(prepared);
  if (journal.of(clipId).cloud.project_source_fingerprint !== project_source_fingerprint)
    await journal.update(clipId, {
      cloud: { project_source_fingerprint, project_source_sha256: null, project_camera_sha256: null },
    });
  let { project_source_sha256, project_camera_sha256 } = journal.of(clipId).cloud;
  if (project_source_sha256 === null) {
    const file = await prepared.source();
    if (file.media_tracks_included && !includeMediaTracks)
      throw refusal("The editable source contains camera or microphone tracks without consent.");
    project_source_sha256 = await transfer(use, clipId, "editable_source", file, signal);
    await journal.update(clipId, { cloud: { project_source_sha256 } });
  }
  const source = { sha256: project_source_sha256 };
  if (!prepared.camera) return { source };
  if (!includeMediaTracks) throw refusal("Camera tracks were not enabled for this cloud project.");
  project_camera_sha256 ??= await transfer(use, clipId, "editable_camera", prepared.camera, signal);
  await journal.update(clipId, { cloud: { project_camera_sha256 } });
  return { source, camera: { sha256: project_camera_sha256 } };
}

/** The service also answers 409 while it is still taking in the recordings, so an upload's save is repeated. */
async function putProject(
  { api, journal, sleep }: TransferTools,
  clipId: string,
  body: PutProjectRequest,
  {
    prepared,
    signal,
    explicit,
  }: { prepared: PreparedCloudProject; signal: AbortSignal; explicit?: ExplicitSave },
): Promise<CloudClipProject> {
  const isConflict = (error: unknown) => toDesktopApiError(error).status === 409;
  const put = async () => {
    throwIfAborted(signal);
    prepared.assertOwner();
    // The trader may have deleted the cloud copy since.
    const isWanted = () => !journal.of(clipId).deletion && explicit?.isWanted?.() !== false;
    const options = { signal, totalTimeoutMs: PROJECT_DEADLINE_MS, isWanted };
    return checkedProject(await api.call((client) => client.putClipProject(clipId, body, options)));
  };
  if (!explicit) {
    const tries = (error: unknown) => (isConflict(error) ? MAX_SAVE_ATTEMPTS : 1);
    return repeat(put, { tries, pauseMs: () => CONFLICT_PAUSE_MS }, { signal, sleep });
  }
  return put().catch(async (thrown) => {
    if (!isConflict(thrown)) throw thrown;
    const latest = await readCloudProject(api, clipId, { totalTimeoutMs: CONFLICT_READ_DEADLINE_MS });
    throw new ProjectConflict(
      "The cloud version changed while saving. Review the newer version before replacing it.",
      latest.revision,
    );
  });
}
