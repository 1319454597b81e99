import { tmpdir } from "node:os";
import { join } from "node:path";
import { assertOwnRecordings, foreignRecordingOf, leavesFolder } from "#core/library/index.ts";
import type { ClipRecord, ClipTemplate } from "#model/clip.ts";
import type { ProxySegment } from "#model/editing/segmentProxy.ts";
import type { ExportPipeline } from "#model/exporting/exportEstimate.ts";
import type { ExportSettings } from "#model/exporting/exportSettings.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import type { RenderResult } from "./exporting/exportClip.ts";
import { exportWithLayout } from "./exporting/layoutExport.ts";
import { renderSequence, type Sequence } from "./exporting/sequence.ts";
import { exportWithTemplate } from "./exporting/templateExport.ts";
import { exportPipeline } from "./exporting/writeVideo.ts";
import { type Media, measureMedia, type Video } from "./playing/media.ts";
import { assertSafeAbsolutePath, hasLineBreakOrNul } from "./programs/mediaPaths.ts";
import type { MediaProbe } from "./programs/mediaProbe.ts";
import { defaultSpawn, type ProcessEnd, type ProcessSpawner } from "./programs/mediaProcess.ts";
import { MediaTools, type ProgressListener } from "./programs/mediaTools.ts";
import { inWorkingFolder, type RenderRuntime } from "./programs/runtime.ts";
import { type CameraPart, cutCamera, joinCameras } from "./recording/cameraCut.ts";
import { openCamera } from "./recording/cameraFootage.ts";
import { type ClipPreview, materializeClipPreview } from "./recording/clipPreview.ts";
import { examineFootage } from "./recording/intactFootage.ts";
import { groupSegmentsByInitialization } from "./recording/recordingGroups.ts";
import {
  joinByCopy,
  type OpenedRecording,
  openRecording,
  probeClipSource,
} from "./recording/recordingJoin.ts";
import { type MadeProxy, SegmentProxies } from "./recording/segmentProxy.ts";
import { createClipThumbnail, removeSpareStills, writeThumbnail } from "./recording/stills.ts";
import type { RenderStage } from "./renderFailure.ts";

export interface RenderServiceOptions {
  /** A path, or a name to be found on the search path. */
  ffmpegPath?: string;
  ffprobePath?: string;
  /** Holds working folders. Pass a folder of the application's own. */
  tempRoot?: string;
  thumbnailRoot?: string;
  spawn?: ProcessSpawner;
  platform?: string;
  /** Without a desktop, coloured emoji are left out of exports. */
  shell?: RenderRuntime["shell"];
}

/** The core's media engine. Every operation lives in a module of its own; this is their front. */
export class RenderService {
  private readonly runtime: RenderRuntime;
  private readonly proxies: SegmentProxies;

  constructor(options: RenderServiceOptions = {}) {
    const {
      ffmpegPath = "ffmpeg",
      ffprobePath = "ffprobe",
      tempRoot = tmpdir(),
      thumbnailRoot = join(tempRoot, "thumbnails"),
      spawn = defaultSpawn,
      platform = process.platform,
      shell,
    } = options;
    assertExecutable(ffmpegPath, "ffmpegPath");
    assertExecutable(ffprobePath, "ffprobePath");
    assertSafeAbsolutePath(tempRoot, "Temporary root");
    const tools = new MediaTools({ ffmpegPath, ffprobePath, spawn, platform });
    this.runtime = {
      tools,
      tempRoot,
      thumbnailRoot,
      letterScales: new Map(),
      shell,
    };
    this.proxies = new SegmentProxies(this.runtime);
  }

  /** Exports the clip, as the user edited it or by its own plan, in one of the built-in shapes. */
  async renderClip(
    clip: ClipRecord,
    template: ClipTemplate,
    outputPath: string,
    onProgress?: ProgressListener,
    settings?: Partial<ExportSettings>,
    signal?: AbortSignal,
  ): Promise<RenderResult> {
    return exportWithTemplate(await this.toRead(clip, signal), template, {
      clip,
      outputPath,
      onProgress,
      settings,
    });
  }

  /** Exports the clip through one of the user's own designs. */
  async renderClipWithLayout(
    clip: ClipRecord,
    layout: ClipLayout,
    outputPath: string,
    onProgress?: ProgressListener,
    settings?: Partial<ExportSettings>,
    signal?: AbortSignal,
  ): Promise<RenderResult> {
    return exportWithLayout(await this.toRead(clip, signal), layout, {
      clip,
      outputPath,
      onProgress,
      settings,
    });
  }

  /** The pipeline that the next export will take. */
  exportPipeline(): Promise<ExportPipeline> {
    return exportPipeline(this.runtime);
  }

  /** A still for the library; none when no frame could be read. */
  async createClipThumbnail(clip: ClipRecord, destinationPath?: string): Promise<string | undefined> {
    const isForeign = clip.exportPath && (await leavesFolder(clip, clip.exportPath));
    const own = isForeign ? { ...clip, exportPath: undefined } : clip;
    return createClipThumbnail(await this.toRead(own), own, destinationPath);
  }

  /** Deletes the stills of earlier runs but those at these paths. */
  removeSpareStills(shown: readonly (string | undefined)[]): Promise<void> {
    return removeSpareStills(this.runtime, shown);
  }

  /** A still of an export that was rendered elsewhere; none when no frame could be read. */
  writeThumbnail(
    clip: ClipRecord,
    video: { path: string; durationSeconds: number },
    destinationPath?: string,
  ): Promise<string | undefined> {
    return writeThumbnail(this.runtime, clip, video, destinationPath);
  }

  /** Whether all that was recorded of the clip is there and can be played. Writes nothing, as a full disk asks for it. */
  async isIntact(clip: ClipRecord): Promise<boolean> {
    if (await foreignRecordingOf(clip)) return false;
    const groups = groupSegmentsByInitialization(clip.segments);
    return (await examineFootage(this.runtime.tools, groups)).lost.length === 0;
  }

  async materializeClipPreview(
    clip: ClipRecord,
    destinationPath: string,
    signal?: AbortSignal,
  ): Promise<ClipPreview> {
    return materializeClipPreview(await this.toRead(clip, signal), clip, destinationPath);
  }

  async materializeSegmentProxy(
    clip: ClipRecord,
    segment: ProxySegment,
    destinationPath: string,
    onProgress?: ProgressListener,
    signal?: AbortSignal,
  ): Promise<MadeProxy> {
    await this.toRead(clip);
    return this.proxies.materialize(clip, segment, destinationPath, onProgress, signal);
  }

  /** A part of a camera recording, from the key frame before it; answers where that lies. */
  cutCamera(recording: string, destination: string, from: number, until: number): Promise<number> {
    return cutCamera(this.runtime.tools, recording, destination, from, until);
  }

  /** What several recordings of one camera show between two moments, as one; answers when it begins. */
  joinCameras(
    parts: readonly CameraPart[],
    destination: string,
    fromMs: number,
    untilMs: number,
  ): Promise<number> {
    return joinCameras(this.runtime.tools, parts, destination, fromMs, untilMs);
  }

  /** A folder for `openRecording` and `openCamera`, which is gone afterwards. */
  inWorkingFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
    return inWorkingFolder(this.runtime, "render", work);
  }

  /** The clip's recording, to be read where it lies for as long as the working folder is there. */
  async openRecording(clip: ClipRecord, workingFolder: string): Promise<OpenedRecording> {
    return openRecording(await this.toRead(clip), clip, 0, workingFolder);
  }

  openCamera(path: string, workingFolder: string): Promise<Media> {
    return openCamera(this.runtime.tools, path, workingFolder);
  }

  probe(mediaPath: string, label?: string, extensions?: readonly string[]): Promise<MediaProbe> {
    return this.runtime.tools.probe(mediaPath, label, extensions);
  }

  /** All that is needed to play a file; it is read through once. */
  measure(mediaPath: string): Promise<Media> {
    return measureMedia(this.runtime.tools, mediaPath);
  }

  joinByCopy(
    recordings: readonly Video[],
    outputPath: string,
    onProgress?: ProgressListener,
    signal?: AbortSignal,
  ): Promise<void> {
    return joinByCopy(this.until(signal), recordings, outputPath, onProgress);
  }

  renderSequence(
    sequence: Sequence,
    outputPath: string,
    onProgress?: ProgressListener,
    signal?: AbortSignal,
  ): Promise<void> {
    return renderSequence(this.until(signal), sequence, outputPath, onProgress);
  }

  /** Measures the captured picture of a clip. */
  async probeClipSource(clip: ClipRecord): Promise<MediaProbe> {
    return probeClipSource(await this.toRead(clip), clip);
  }

  ffmpegEncoders(): Promise<string> {
    return this.runtime.tools.ffmpegEncoders();
  }

  /** A run whose complaints the caller reads; it completes whatever the exit code. */
  runFfmpegCapture(args: readonly string[], stage: RenderStage): Promise<ProcessEnd> {
    return this.runtime.tools.runFfmpegCapture(args, stage);
  }

  private async toRead(clip: ClipRecord, signal?: AbortSignal): Promise<RenderRuntime> {
    await assertOwnRecordings(clip);
    return this.until(signal, clip.awaitsExport);
  }

  /** For work that ends with the signal: its programs are ended, and its files removed. */
  private until(signal?: AbortSignal, isUnasked?: boolean): RenderRuntime {
    return signal ? { ...this.runtime, tools: this.runtime.tools.until(signal, isUnasked) } : this.runtime;
  }
}

function assertExecutable(path: string, option: string): void {
  if (!path.trim() || hasLineBreakOrNul(path))
    throw new TypeError(`${option} must be a non-empty executable path`);
}
