import { stat } from "node:fs/promises";
import type { CloudClipProject } from "#contract/service/clips.ts";
import { describeError, isInside, isNodeError } from "#core/common/index.ts";
import { assertOwnRecordings } from "#core/library/index.ts";
import type { ClipRecord, ClipTemplate } from "#model/clip.ts";
import type { ExportSettings } from "#model/exporting/exportSettings.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { checksumOfFile } from "../storage/checksums.ts";
import { CloudRenderFailure, CloudRenderFallback } from "./failures.ts";
import {
  type CloudRenderInput,
  MAX_INPUT_BYTES,
  MAX_PROJECT_BYTES,
  readSavedInputs,
  videoContentType,
} from "./inputs.ts";
import {
  parseCloudProjectRecipe,
  parseCloudRenderRecipe,
  portableClipMetadata,
  portableSettings,
  recordedMediaOf,
} from "./recipe.ts";
import { CLOUD_MAX_INPUTS, type CloudRenderRecipe } from "./recipeSchema.ts";

const PROGRESS_INTERVAL_MS = 250;
/** The camera recording that is cut out for a clip begins a little before the clip, at most this long. */
const LONGEST_CAMERA_LEAD_SECONDS = 60;

export interface PreparedInputs {
  recipe: CloudRenderRecipe;
  inputs: CloudRenderInput[];
}

export interface PrepareOptions {
  signal?: AbortSignal;
  /** From 0 to 1, while the files are hashed. */
  onProgress?: (ratio: number) => void;
  /** An editable project may be larger and longer than a render. */
  purpose?: "project" | "render";
}

/** The recipe of a clip whose recordings are on this computer, and those recordings, hashed. */
export async function prepareCloudRenderInputs(
  clip: ClipRecord,
  template: ClipTemplate,
  layout: ClipLayout | undefined,
  settings: Partial<ExportSettings>,
  options: PrepareOptions = {},
): Promise<PreparedInputs> {
  if (clip.segments.length > 0 && showsWholeSession(clip))
    throw new CloudRenderFallback(
      "This clip's camera recording is not in its folder yet.",
      undefined,
      "camera not copied",
    );
  await assertOwnRecordings(clip).catch((error) => {
    throw new CloudRenderFallback(describeError(error), "");
  });
  if (options.purpose !== "project" && clip.webcamPath && clip.holes?.length)
    throw new CloudRenderFallback("The cloud cannot place the camera behind the gaps in this recording.");
  const files = new InputList(options);
  const portable = portableClipMetadata(clip, template, layout);
  for (const segment of clip.segments) {
    const path = await files.add(segment.path, "segment");
    const initializationPath = await files.add(segment.initializationPath, "init");
    portable.segments.push({ ...segment, path, initializationPath });
  }
  if (clip.segments.length === 0 && clip.rawPath) portable.rawPath = await files.add(clip.rawPath, "source");
  if (clip.webcamPath) portable.webcamPath = await files.add(clip.webcamPath, "camera");
  if (files.inputs.length === 0)
    throw new CloudRenderFallback("No original footage is available to upload.", "");

  const parse = options.purpose === "project" ? parseCloudProjectRecipe : parseCloudRenderRecipe;
  let recipe: CloudRenderRecipe;
  try {
    recipe = parse({ clip: portable, template, layout, settings: portableSettings(settings) });
  } catch (error) {
    throw new CloudRenderFallback(`${describeError(error)}.`);
  }
  await files.hash();
  return { recipe, inputs: files.inputs };
}

/**
 * Whether the clip's camera recording is still that of the whole session, from which the clip's own part has not been
 * cut out.
 */
function showsWholeSession({
  webcamPath,
  webcamOffsetSeconds = 0,
  vault,
  cloudProject,
}: ClipRecord): boolean {
  if (!webcamPath) return false;
  if (!vault || !isInside(webcamPath, vault.directory)) return true;
  // Up to schema 4 of the library, a clip's folder got the whole session's camera. Where that is in the cloud already, it
  // is not sent again.
  return !cloudProject && webcamOffsetSeconds < -LONGEST_CAMERA_LEAD_SECONDS;
}

const SAVED_INPUT_FAULTS = {
  list: "The cloud project source list is invalid.",
  description: "The cloud project source description is invalid.",
  reference: "The cloud project is missing a recording source.",
};

/** The recipe of a clip whose recordings are in the cloud: its edit from here, its media from there. */
export function prepareRemoteCloudRenderInputs(
  clip: ClipRecord,
  project: CloudClipProject,
  template: ClipTemplate,
  layout: ClipLayout | undefined,
  settings: Partial<ExportSettings>,
): PreparedInputs {
  if (project.clip_id !== clip.id || project.recipe_version !== 1)
    throw new CloudRenderFailure("ended", "This cloud project does not match the clip being edited.");
  const saved = parseCloudProjectRecipe(project.recipe).clip;
  if (saved.id !== clip.id)
    throw new CloudRenderFailure("ended", "The cloud project has an invalid source reference.");
  const inputs = readSavedInputs(
    saved,
    project.inputs,
    MAX_INPUT_BYTES,
    (fault) => new CloudRenderFailure("ended", SAVED_INPUT_FAULTS[fault]),
  );
  const recipe = parseCloudRenderRecipe({
    clip: { ...portableClipMetadata(clip, template, layout), ...recordedMediaOf(saved) },
    template,
    layout,
    settings: { ...portableSettings(settings), exportMode: "cloud" },
    generatePreview: false,
  });
  return { recipe, inputs: inputs.map((input) => ({ ...input, localPath: "" })) };
}

/** The distinct files of one clip, within the cloud's limits. */
class InputList {
  readonly inputs: CloudRenderInput[] = [];
  private totalBytes = 0;

  constructor(private readonly options: PrepareOptions) {}

  /** Answers the file's input reference. */
  async add(localPath: string, role: CloudRenderInput["role"]): Promise<string> {
    const { signal, purpose } = this.options;
    signal?.throwIfAborted();
    const known = this.inputs.find((input) => input.localPath === localPath);
    if (known) return `input:${known.id}`;
    if (this.inputs.length >= CLOUD_MAX_INPUTS)
      throw new CloudRenderFallback("This recording has more than 500 source files.");
    const file = await stat(localPath).catch((error) =>
      isNodeError(error, "ENOENT") ? undefined : Promise.reject(error),
    );
    if (!file?.isFile() || file.size === 0)
      throw new CloudRenderFallback("A recording source is empty or unavailable.");
    this.totalBytes += file.size;
    if (purpose === "project" && this.totalBytes > MAX_PROJECT_BYTES)
      throw new CloudRenderFallback("This recording exceeds the 2 GB editable cloud storage limit.", "");
    if (purpose !== "project" && this.totalBytes > MAX_INPUT_BYTES)
      throw new CloudRenderFallback("This recording exceeds the 1 GB cloud processing limit.");
    const id = `media_${this.inputs.length}`;
    const content_type = videoContentType(localPath);
    this.inputs.push({ id, role, bytes: file.size, sha256: "", content_type, localPath });
    return `input:${id}`;
  }

  async hash(): Promise<void> {
    const { signal, onProgress } = this.options;
    let hashed = 0;
    let reportedAt = 0;
    const count = (bytes: number) => {
      hashed += bytes;
      if (Date.now() - reportedAt < PROGRESS_INTERVAL_MS) return;
      reportedAt = Date.now();
      onProgress?.(Math.min(1, hashed / this.totalBytes));
    };
    onProgress?.(0);
    for (const input of this.inputs) {
      const { sha256, bytes } = await checksumOfFile(input.localPath, signal, count);
      if (bytes !== input.bytes)
        throw new CloudRenderFallback(
          "A recording source changed while preparing the export.",
          undefined,
          "source changed",
        );
      input.sha256 = sha256;
    }
    onProgress?.(1);
  }
}
