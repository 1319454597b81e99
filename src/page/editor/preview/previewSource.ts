import type { ClipRecord } from "#model/clip.ts";
import { EDIT_EPSILON, segmentOutputSeconds } from "#model/editing/outputTime.ts";
import { maximumPreviewPlaybackRate, needsProxy, proxyKeyFor } from "#model/editing/segmentProxy.ts";
import { clipMediaUrl } from "../../logic/mediaAddresses.ts";
import { type PlayerCue, shownSeconds } from "../model/playhead.ts";

/** The preview plays an edit without rendering it first. This decides which file plays for each moment, and how. */

export type ProxyEntry =
  { status: "rendering"; ratio?: number } | { status: "ready"; url: string } | { status: "failed" };
export type Proxies = Readonly<Record<string, ProxyEntry>>;

export interface PreviewSource {
  src: string;
  rate: number;
  /** Seconds of the file: the moment to show, and where the segment ends. */
  seek: number;
  end: number;
  /** The file is an export, which has been cut: its seconds are those of the output. */
  isExport?: boolean;
  /** Set when the file is the segment's proxy, which already runs at the segment's speed. */
  proxyKey?: string;
  /** The proxy that the segment needs and cannot play; meanwhile the recording runs slower than the export will. */
  awaited?: Exclude<ProxyEntry, { status: "ready" }>;
}

export function previewSourceFor(
  cue: PlayerCue,
  fileSrc: string,
  proxies: Proxies,
  platform: string,
): PreviewSource {
  const { segment } = cue;
  const file = { src: fileSrc, rate: segment.speed, seek: shownSeconds(cue), end: segment.end };
  if (!needsProxy(segment, platform)) return file;
  const proxyKey = proxyKeyFor(segment);
  const proxy = proxies[proxyKey] ?? { status: "rendering" };
  if (proxy.status !== "ready")
    return { ...file, rate: maximumPreviewPlaybackRate(platform), awaited: proxy };
  const seek = Math.max(0, file.seek - segment.start) / segment.speed;
  return { src: proxy.url, rate: 1, seek, end: segmentOutputSeconds(segment), proxyKey };
}

/** Above this rate a frame's delay in changing the rate would show. */
const GENTLE_RATE = 2;

/** Whether the element that plays one source can simply play on into the next. */
export const runsOn = (current: PreviewSource, next: PreviewSource): boolean =>
  current.src === next.src &&
  Math.abs(next.seek - current.end) <= EDIT_EPSILON &&
  (current.rate === next.rate || current.rate <= GENTLE_RATE);

/**
 * A little more than two frames of the display: one until the next look at the clock, and one in which the video
 * plays on before the swap is on the screen. With less, the first frame that was cut out shows.
 */
const BOUNDARY_MARGIN_SECONDS = 0.04;

export const crossedBoundary = (currentTime: number, { end, rate }: PreviewSource): boolean =>
  (end - currentTime) / rate <= BOUNDARY_MARGIN_SECONDS;

/** A video takes this long to get going. Started only at its cut, it would stand still for so long. */
export const RUN_UP_SECONDS = 0.03;

export const runUpDue = (currentTime: number, { end, rate }: PreviewSource): boolean =>
  (end - currentTime) / rate <= BOUNDARY_MARGIN_SECONDS + RUN_UP_SECONDS;

/** How long before its cut the next video is prepared. One that waits for 15 s is put to sleep by the browser. */
const PRELOAD_LEAD_SECONDS = 5;

export const lookaheadDue = (currentTime: number, { end, rate }: PreviewSource): boolean =>
  (end - currentTime) / rate <= PRELOAD_LEAD_SECONDS;

export interface PreviewDescription {
  /** The file's address; absent while there is nothing to play. */
  src?: string;
  /** The file is an export, which has the capture region cut in already. */
  framed: boolean;
  title: string;
  detail: string;
}

/** `failedFiles` are the addresses of those that would not play. */
export function describePreview(
  { rawPath, exportPath, segments }: ClipRecord,
  failedFiles: readonly string[],
): PreviewDescription {
  const [recording, exported] = [rawPath, exportPath]
    .map(clipMediaUrl)
    .map((src) => (src && failedFiles.includes(src) ? undefined : src));
  if (recording) {
    const detail =
      "The recording itself, so the cut, the speed and every element are applied live as you edit.";
    return { src: recording, framed: false, title: "Recording", detail };
  }
  if (exported) {
    const detail =
      "This is the file that was exported. It already has the cut it was rendered with baked in, so edits made here appear after the next export.";
    return { src: exported, framed: true, title: "Exported MP4", detail };
  }
  if (rawPath || exportPath) {
    const detail =
      "The renderer could not load this clip's file. It may have been moved or deleted since it was exported.";
    return { framed: false, title: "That file will not play", detail };
  }
  if (segments.length > 0) {
    const parts = segments.length === 1 ? "part" : "parts";
    const detail = `Velmora is joining this capture's ${segments.length} fragmented-MP4 ${parts} into one playable recording. It will appear here when it is ready.`;
    return { framed: false, title: "Preparing recording preview", detail };
  }
  const detail = "This clip has no retained media, so there is nothing to preview or export.";
  return { framed: false, title: "No footage on disk", detail };
}
