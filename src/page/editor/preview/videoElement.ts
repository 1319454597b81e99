import type { Size } from "#model/geometry.ts";

/** A seek lands on the frame that starts at or before it; rounding must not make that the one before. */
export const SEEK_LEAD_SECONDS = 0.0005;

/** `onPicture` tells of each new picture, also while it is paused: "seeked" can come before its frame can be drawn. */
export function createVideo(onPicture: () => void): HTMLVideoElement {
  const video = document.createElement("video");
  let watch = 0;
  const onFrame = () => {
    onPicture();
    watch = video.requestVideoFrameCallback(onFrame);
  };
  video.addEventListener("loadstart", () => {
    video.cancelVideoFrameCallback(watch);
    watch = video.requestVideoFrameCallback(onFrame);
  });
  return Object.assign(video, { playsInline: true, preload: "auto", ariaHidden: "true" });
}

export const sizeOf = (video: HTMLVideoElement): Size => ({
  width: video.videoWidth,
  height: video.videoHeight,
});

const files = new WeakMap<HTMLVideoElement, string>();

/** Answers whether the file is new to the element. */
export function openFile(video: HTMLVideoElement, src: string): boolean {
  if (files.get(video) === src) return false;
  files.set(video, src);
  video.src = src;
  return true;
}

/** An element at its file's end would start over. `play` only fails for a pause or an error, which have events, too. */
export function start(video: HTMLVideoElement): void {
  if (video.paused && !video.ended) video.play().catch(() => {});
}

/** Pausing costs time even when it changes nothing. */
export function stop(video: HTMLVideoElement): void {
  if (!video.paused) video.pause();
}

/** Lets go of the file and of its decoder. */
export function releaseVideo(video: HTMLVideoElement): void {
  files.delete(video);
  video.removeAttribute("src");
  video.load();
}
