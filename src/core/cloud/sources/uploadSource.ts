import type { CloudClipProject } from "#contract/service/clips.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { InputDescription } from "../project/inputs.ts";
import type { CloudRenderRecipe } from "../project/recipeSchema.ts";
import { UploadError } from "../storage/uploadError.ts";

export const CAMERA_NOT_CONSENTED =
  "This export includes your camera track, and cloud sync consent covers the chart only. Upload the raw footage, or turn on media tracks under Settings → Account → Cloud sync.";
export const cameraRefusal = () =>
  new UploadError("rejected", CAMERA_NOT_CONSENTED, { remedy: "camera consent" });

export interface UploadRequest {
  /** Whether the camera's picture and sound may go. */
  includeMediaTracks: boolean;
  source?: "raw" | "export" | undefined;
  /** For a poster: the video that this run has sent. */
  uploaded?: UploadSource | undefined;
}

/** One file to upload. */
export interface UploadSource {
  path: string;
  size: number;
  content_type: string;
  media_tracks_included: boolean;
}

export interface PreparedCloudProject {
  recipe: CloudRenderRecipe;
  inputs: InputDescription[];
  /** The playable recording that other devices download. */
  source(): Promise<UploadSource>;
  camera?: UploadSource | undefined;
  /** For a clip that came from the cloud: the recordings there must be kept, and the save must build on this revision. */
  reuse?: { expectedRevision: number; sourceSha256: string; cameraSha256?: string | undefined };
  /** Throws once the account that may save this project is no longer signed in. */
  assertOwner(): void;
  /** To be called when the service holds the project. */
  published(saved: CloudClipProject): Promise<void>;
}

/** Decides which files an upload sends, and makes those that do not exist yet. */
export interface UploadSourceProvider {
  /** Fails while the clip's folder is on a drive that is away. */
  assertReachable(clip: ClipRecord): Promise<void>;
  source(clip: ClipRecord, request: UploadRequest, signal?: AbortSignal): Promise<UploadSource>;
  thumbnail(clip: ClipRecord, request: UploadRequest): Promise<UploadSource | undefined>;
  project(clip: ClipRecord, request: UploadRequest, signal: AbortSignal): Promise<PreparedCloudProject>;
  /** Deletes the files made for the clip. Never fails. */
  discardStaged(clip: ClipRecord): Promise<void>;
}
