import { stat } from "node:fs/promises";
import type { CloudClipProject } from "#contract/service/clips.ts";
import { describeError, isFullDisk } from "#core/common/index.ts";
import {
  FOLDER_IS_AWAY,
  followExport,
  hasExportedFile,
  isFolderAway,
  leavesFolder,
} from "#core/library/index.ts";
import { type RenderService, stillInTime } from "#core/render/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { showsTrader } from "#model/exporting/cameraConsent.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { describeInput, MAX_PROJECT_BYTES, readSavedInputs, videoContentType } from "../project/inputs.ts";
import { prepareCloudRenderInputs } from "../project/prepareInputs.ts";
import {
  parseCloudProjectRecipe,
  portableClipMetadata,
  portableSettings,
  recordedMediaOf,
} from "../project/recipe.ts";
import { refusal, UploadError } from "../storage/uploadError.ts";
import { posterOf } from "./poster.ts";
import { hasRecordingsOf, receiptAfterSave } from "./receipt.ts";
import { Staging } from "./staging.ts";
import {
  cameraRefusal,
  type PreparedCloudProject,
  type UploadRequest,
  type UploadSource,
  type UploadSourceProvider,
} from "./uploadSource.ts";

const SAVED_INPUT_FAULTS = {
  list: "The cloud recording source list is invalid.",
  description: "The cloud recording source description is invalid.",
  reference: "The cloud project is missing an original recording reference.",
};

export interface LibrarySourcesOptions {
  renderer: Pick<RenderService, "materializeClipPreview" | "runFfmpegCapture" | "createClipThumbnail">;
  getLayout(layoutId: string): ClipLayout | undefined;
  /** Lays the fields that `change` answers over the clip's latest record, if the clip is still there. */
  changeClip(
    clipId: string,
    change: (latest: ClipRecord) => Partial<ClipRecord> | undefined,
  ): Promise<unknown>;
  /** Who is signed in. */
  cloudAccountId(): string | null | undefined;
  getCloudProject(clipId: string): Promise<CloudClipProject>;
  stagingDirectory: string;
  room: {
    /** Runs work that writes a copy of the clip's footage to the path, unless the disk lacks room for it. */
    forCopy<T>(
      clip: ClipRecord,
      path: string,
      signal: AbortSignal,
      work: (signal: AbortSignal) => Promise<T>,
    ): Promise<T>;
  };
}

/**
 * Chooses the files that are uploaded for the clips of the library. A clip that came from the cloud never sends its
 * recordings again.
 */
export class LibrarySources implements UploadSourceProvider {
  private readonly staging: Staging;

  constructor(private readonly options: LibrarySourcesOptions) {
    this.staging = new Staging(options.stagingDirectory);
  }

  async assertReachable(clip: ClipRecord): Promise<void> {
    if (await isFolderAway(clip)) throw new UploadError("unreachable", FOLDER_IS_AWAY);
  }

  async source(
    clip: ClipRecord,
    { source, includeMediaTracks }: UploadRequest,
    signal?: AbortSignal,
  ): Promise<UploadSource> {
    await this.assertReachable(clip);
    if (clip.cloudSource) {
      if (source !== "export")
        throw refusal(
          "This recording's originals are already in the cloud. Export the edited video to sync it.",
        );
      await this.savedProjectOf(clip);
    }
    if (source === "raw" || (!source && !includeMediaTracks)) return this.screenOnly(clip, signal);
    const camera = showsTrader(clip);
    const { exportPath } = clip;
    const isThere = exportPath && (await hasExportedFile(clip));
    const exported = isThere && (await video(exportPath, camera));
    if (!source) return exported || this.screenOnly(clip, signal);
    if (!exported) {
      const { renderer, changeClip } = this.options;
      const stillOf = (recorded: ClipRecord) => stillInTime(renderer.createClipThumbnail(recorded));
      await followExport(clip, { stillOf, apply: changeClip });
      throw refusal("Export this clip before uploading its edit.");
    }
    if (camera && !includeMediaTracks) throw cameraRefusal();
    return exported;
  }

  thumbnail(clip: ClipRecord, request: UploadRequest): Promise<UploadSource | undefined> {
    return posterOf(clip, request, this.options.renderer, this.staging);
  }

  async project(
    clip: ClipRecord,
    request: UploadRequest,
    signal: AbortSignal,
  ): Promise<PreparedCloudProject> {
    const { cloudAccountId, changeClip } = this.options;
    const owner = clip.cloudSource?.accountId ?? cloudAccountId();
    const assertOwner = () => {
      if (clip.cloudSource) this.assertOwnerOf(clip);
      if (!owner || cloudAccountId() !== owner)
        throw new Error("Cloud edit sync paused until its original account signs in.");
    };
    const published = async (saved: CloudClipProject) => {
      assertOwner();
      await changeClip(clip.id, (latest) => receiptAfterSave(latest, clip, saved, owner!));
      assertOwner();
    };
    const content = clip.cloudSource
      ? this.reusedProject(clip, request)
      : this.localProject(clip, request, signal);
    return { ...(await content), assertOwner, published };
  }

  discardStaged(clip: ClipRecord): Promise<void> {
    return this.staging.discard(clip.id);
  }

  private async screenOnly(clip: ClipRecord, signal = new AbortController().signal): Promise<UploadSource> {
    const { segments, rawPath, exportPath } = clip;
    if (segments.length === 0 && rawPath && rawPath !== exportPath && !(await leavesFolder(clip, rawPath))) {
      const recording = await video(rawPath, false);
      if (recording.size > 0) return recording;
    }
    const joined = await this.staging.pathFor(clip.id, "screen");
    const { renderer, room } = this.options;
    try {
      await room.forCopy(clip, joined, signal, (until) =>
        renderer.materializeClipPreview(clip, joined, until),
      );
    } catch (error) {
      throw isFullDisk(error) ? new UploadError("no_room", describeError(error), { cause: error }) : error;
    }
    return video(joined, false);
  }

  private async localProject(clip: ClipRecord, { includeMediaTracks }: UploadRequest, signal: AbortSignal) {
    const hasCamera = includeMediaTracks && !(clip.webcamPath && (await leavesFolder(clip, clip.webcamPath)));
    const editable = hasCamera ? clip : { ...clip, webcamPath: undefined, webcamHasAudio: false };
    const { layoutId } = effectiveEdit(clip);
    const layout = layoutId ? this.options.getLayout(layoutId) : undefined;
    const settings = clip.lastExport?.settings ?? {};
    const options = { purpose: "project", signal } as const;
    const { recipe, inputs } = await prepareCloudRenderInputs(
      editable,
      clip.template,
      layout,
      settings,
      options,
    );
    return {
      recipe,
      inputs: inputs.map(describeInput),
      source: () => this.screenOnly(editable, signal),
      camera: editable.webcamPath ? await video(editable.webcamPath, true) : undefined,
    };
  }

  private async reusedProject(clip: ClipRecord, { includeMediaTracks }: UploadRequest) {
    const project = await this.savedProjectOf(clip);
    const expectedRevision = clip.cloudSource?.projectRevision;
    if (!expectedRevision) throw refusal("Reopen this cloud recording before syncing its edits.");
    if (project.camera && !includeMediaTracks) throw cameraRefusal();
    const saved = parseCloudProjectRecipe(project.recipe);
    if (saved.clip.id !== clip.id) throw refusal("The cloud project does not match this recording.");
    const inputs = readSavedInputs(saved.clip, project.inputs, MAX_PROJECT_BYTES, (fault) =>
      refusal(SAVED_INPUT_FAULTS[fault]),
    );
    const { layoutId } = effectiveEdit(clip);
    const layout = layoutId ? this.options.getLayout(layoutId) : undefined;
    if (layoutId && !layout)
      throw refusal("This edit's layout is unavailable. Open the editor and choose a layout before syncing.");
    const recipe = parseCloudProjectRecipe({
      clip: { ...portableClipMetadata(clip, clip.template, layout), ...recordedMediaOf(saved.clip) },
      template: clip.template,
      layout,
      settings: { ...portableSettings(clip.lastExport?.settings ?? saved.settings), exportMode: "cloud" },
      generatePreview: false,
    });
    return {
      recipe,
      inputs,
      reuse: { expectedRevision, sourceSha256: project.source.sha256, cameraSha256: project.camera?.sha256 },
      source: () =>
        Promise.reject(
          refusal(
            "This recording's originals must be reused from the cloud. Reopen the recording and retry.",
          ),
        ),
    };
  }

  private async savedProjectOf(clip: ClipRecord): Promise<CloudClipProject> {
    this.assertOwnerOf(clip);
    const project = await this.options.getCloudProject(clip.id);
    this.assertOwnerOf(clip);
    if (project.clip_id !== clip.id || project.recipe_version !== 1 || !hasRecordingsOf(clip, project))
      throw refusal("This cloud recording changed on another device. Reopen it before syncing your edits.");
    return project;
  }

  private assertOwnerOf({ cloudSource }: ClipRecord): void {
    if (cloudSource?.accountId !== this.options.cloudAccountId())
      throw refusal("Sign in to the account that owns this cloud recording before syncing its edits.");
  }
}

const video = async (path: string, media_tracks_included: boolean): Promise<UploadSource> => ({
  path,
  size: (await stat(path)).size,
  content_type: videoContentType(path),
  media_tracks_included,
});
