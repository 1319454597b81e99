import { rm, stat } from "node:fs/promises";
import { extname } from "node:path";
import { leavesFolder } from "#core/library/index.ts";
import { fractionalCrop, isRecordingsStill, type RenderService } from "#core/render/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { showsTrader } from "#model/exporting/cameraConsent.ts";
import { effectiveRegion } from "#model/exporting/exportCanvas.ts";
import type { Staging } from "./staging.ts";
import type { UploadRequest, UploadSource } from "./uploadSource.ts";

const POSTER_MAX_WIDTH = 1280;
const OTHER_PICTURE_TYPES: Record<string, string> = { ".png": "image/png", ".webp": "image/webp" };

/** The library's still if that is of the cloud's video, or else a frame of it; none when no frame can be had. */
export async function posterOf(
  clip: ClipRecord,
  request: UploadRequest,
  renderer: Pick<RenderService, "runFfmpegCapture" | "createClipThumbnail">,
  staging: Staging,
): Promise<UploadSource | undefined> {
  const { exportPath, lastExport, cloudSource, thumbnailPath, rawPath } = clip;
  const { uploaded, source, includeMediaTracks } = request;
  const isExport = uploaded ? uploaded.path === exportPath : source === "export";
  // The still may be a frame of an export, camera and all, even of one that is gone.
  const mayUseExport = includeMediaTracks || !showsTrader(clip);
  if (isExport && !(exportPath && mayUseExport)) return undefined;
  // The recording's was made anew if the export or the library's pictures were away.
  const isExportsStill = Boolean(exportPath ?? lastExport) && !isRecordingsStill(clip);
  // For another computer's clip it may be the cloud's present poster, which shows an earlier export.
  const isStillRight = mayUseExport && isExportsStill === isExport && !(isExport && cloudSource);
  const path = isStillRight && thumbnailPath;
  const still = path && !(await leavesFolder(clip, path)) && (await pictureAt(path));
  if (still) return still;

  const video = uploaded?.path ?? (isExport ? exportPath : rawPath);
  if (!video && clip.segments.length === 0) return undefined;
  const destination = await staging.pathFor(clip.id, "poster");
  if (!video) {
    await rm(destination, { force: true });
    const recorded = await renderer.createClipThumbnail({ ...clip, exportPath: undefined }, destination);
    return recorded ? pictureAt(recorded) : undefined;
  }
  // A recording holds the whole window.
  const region = isExport ? undefined : effectiveRegion(clip.region);
  const filters = [...(region ? [fractionalCrop(region)] : []), `scale='min(${POSTER_MAX_WIDTH},iw)':-2`];
  const oneFrame = ["-frames:v", "1", "-update", "1", "-vf", filters.join(","), "-q:v", "4"];
  for (const seconds of seekCandidates(clip, isExport)) {
    await rm(destination, { force: true });
    const args = ["-y", "-ss", seconds, "-i", video, ...oneFrame, destination];
    const run = await renderer.runFfmpegCapture(args, "thumbnail").catch(() => undefined);
    const frame = run?.code === 0 && (await pictureAt(destination));
    if (frame) return frame;
  }
  return undefined;
}

/**
 * At which seconds to look for the frame: first at the trade's entry, except in an export, which may have cut it to
 * another time.
 */
export function seekCandidates({ durationSeconds, markers }: ClipRecord, edited: boolean): string[] {
  const length = Number.isFinite(durationSeconds) && durationSeconds > 0 ? durationSeconds : 0;
  const entry = edited ? undefined : markers.find(({ type }) => type === "entry")?.offsetSeconds;
  const wanted = [entry ?? Number.NaN, length / 10, 0];
  const within = wanted.filter((seconds) => seconds >= 0 && seconds < (length || Number.POSITIVE_INFINITY));
  return [...new Set(within.map((seconds) => seconds.toFixed(3)))];
}

async function pictureAt(path: string): Promise<UploadSource | undefined> {
  const size = (await stat(path).catch(() => undefined))?.size;
  const content_type = OTHER_PICTURE_TYPES[extname(path).toLowerCase()] ?? "image/jpeg";
  return size ? { path, size, content_type, media_tracks_included: false } : undefined;
}
