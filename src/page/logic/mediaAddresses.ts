import type { ListedClip } from "#model/clip.ts";

/** Local media reaches the page through the core's own address scheme. */
export const clipMediaUrl = (path: string | undefined): string | undefined =>
  path ? `velmora-media://clip/?path=${encodeURIComponent(path)}` : undefined;

export const clipThumbnailUrl = (clip: ListedClip): string | undefined => clipMediaUrl(clip.thumbnailPath);
export const clipWebcamUrl = (clip: ListedClip): string | undefined => clipMediaUrl(clip.webcamPath);
