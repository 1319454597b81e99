import { useEffect, useEffectEvent, useRef } from "react";
import { clamp } from "#model/clamp.ts";
import {
  type Fit,
  FULL_SOURCE,
  fitPicture,
  type Rect,
  rectsMatch,
  rectWithin,
  type Sample,
  type Size,
  sampleWithin,
} from "#model/geometry.ts";
import type { Playback } from "../preview/playback.ts";
import { sizeOf } from "../preview/videoElement.ts";
import { rectBetween } from "./stageBox.tsx";

const ROUNDING = 1e-6;

export interface VideoCanvasProps {
  playback: Playback;
  /** The videos that it draws. While one of them seeks, the canvas keeps what it shows. */
  videos(): (HTMLVideoElement | undefined)[];
  /** Draws into the box, which is in pixels. Each new function repaints the canvas, so it should be memoized. */
  draw(context: CanvasRenderingContext2D, box: Rect): void;
}

/** A canvas that fills its parent and is repainted whenever the preview has a new picture. */
export function VideoCanvas({ playback, videos, draw }: VideoCanvasProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const pixels = useRef<Size>(undefined);

  const paint = useEffectEvent(() => {
    const [element, size] = [canvas.current, pixels.current];
    const waiting = videos().some(
      (video) => video && !video.error && video.readyState < video.HAVE_CURRENT_DATA,
    );
    if (!element || !size || waiting) return;
    if (element.width !== size.width || element.height !== size.height) Object.assign(element, size);
    const context = element.getContext("2d")!;
    context.reset();
    draw(context, { x: 0, y: 0, ...size });
  });

  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      const side = (length: number) => Math.max(1, Math.round(length * devicePixelRatio));
      pixels.current = { width: side(entry!.contentRect.width), height: side(entry!.contentRect.height) };
      paint();
    });
    observer.observe(canvas.current!);
    const stop = playback.onPicture(() => paint());
    return () => {
      observer.disconnect();
      stop();
    };
  }, [playback]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another drawing needs painting
  useEffect(() => paint(), [draw]);

  return <canvas ref={canvas} className="ce-canvas" />;
}

export function drawSample(
  context: CanvasRenderingContext2D,
  video: HTMLVideoElement,
  { source, destination }: Sample,
  box: Rect,
): void {
  const from = rectWithin({ x: 0, y: 0, ...sizeOf(video) }, source);
  const to = rectWithin(box, destination);
  const seen = landsOnCanvas(context, from, to);
  const part = cutOut(video, seen);
  // The better smoothings first make smaller copies of the whole picture, which takes time. So the best is only for a
  // small part that was cut out.
  const scale = (context.getTransform().a * to.width) / from.width;
  context.imageSmoothingQuality = scale < 0.5 ? "medium" : scale > 1 && part ? "high" : "low";
  const [x, y] = part ? [from.x - seen.x, from.y - seen.y] : [from.x, from.y];
  context.drawImage(part ?? video, x, y, from.width, from.height, to.x, to.y, to.width, to.height);
  part?.close();
}

/**
 * The part of the video that the canvas shows, in pixels, with a rim for the smoothing. Its sides are even numbers, as a
 * video stores one colour for two pixels.
 */
function landsOnCanvas(context: CanvasRenderingContext2D, from: Rect, to: Rect): Rect {
  const toUser = context.getTransform().inverse();
  const pixelAt = (corner: DOMPointInit, rim: number) => {
    const { x, y } = toUser.transformPoint(corner);
    const even = (fraction: number, start: number, length: number) =>
      Math.max(0, 2 * Math.round((start + clamp(fraction, 0, 1) * length + rim) / 2));
    return {
      x: even((x - to.x) / to.width, from.x, from.width),
      y: even((y - to.y) / to.height, from.y, from.height),
    };
  };
  const { width, height } = context.canvas;
  return rectBetween(pixelAt({ x: 0, y: 0 }, -4), pixelAt({ x: width, y: height }, 4));
}

/**
 * Without a graphics card, drawing any part of a video converts the colours of its whole picture, which takes most of
 * a frame of the display. So a small part is cut out first, where the page may do that.
 */
function cutOut(video: HTMLVideoElement, { x, y, width, height }: Rect): VideoFrame | undefined {
  const { videoWidth, videoHeight } = video;
  if (width * height > (videoWidth * videoHeight) / 3) return undefined;
  let whole: VideoFrame | undefined;
  try {
    whole = new VideoFrame(video);
    if (whole.visibleRect?.width !== videoWidth || whole.visibleRect.height !== videoHeight) return undefined;
    const size = { width: Math.min(width, videoWidth - x), height: Math.min(height, videoHeight - y) };
    return new VideoFrame(whole, { visibleRect: { x, y, ...size } });
  } catch {
    return undefined;
  } finally {
    whole?.close();
  }
}

/** Crops first and fits then, as the export does. What the crop has beyond the framed part is black. */
export function drawFitted(
  context: CanvasRenderingContext2D,
  video: HTMLVideoElement | undefined,
  box: Rect,
  crop: Rect = FULL_SOURCE,
  fit: Fit = "cover",
  framed: Rect = FULL_SOURCE,
): void {
  if (!video?.videoWidth) return;
  const whole = fitPicture(sizeOf(video), crop, box.width / box.height, fit);
  const seen = sampleWithin(whole, framed);
  if (!rectsMatch(seen.destination, whole.destination, ROUNDING)) {
    const { x, y, width, height } = rectWithin(box, whole.destination);
    context.fillRect(x, y, width, height);
  }
  drawSample(context, video, seen, box);
}
