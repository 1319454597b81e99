import { type CSSProperties, type ReactNode, useEffect, useRef, useState } from "react";

export interface FrameProps {
  video: string;
  atSeconds: number;
  style?: CSSProperties;
  /** Drawn when the video cannot be. */
  fallback: ReactNode;
}

/** A video is not moved when it is this close to its moment. */
const SEEK_SLACK_SECONDS = 0.08;

/** One frame of a video, following the moment it is given. */
export function VideoFrame({ video, atSeconds, style, fallback }: FrameProps) {
  const [failed, setFailed] = useState<string>();
  const player = useRef<HTMLVideoElement>(null);
  const seek = () => {
    const element = player.current;
    if (!element || element.readyState < HTMLMediaElement.HAVE_METADATA) return;
    if (Math.abs(element.currentTime - atSeconds) > SEEK_SLACK_SECONDS) element.currentTime = atSeconds;
  };
  useEffect(seek);

  if (video === failed) return fallback;
  return (
    <video
      ref={player}
      src={video}
      muted
      preload="metadata"
      style={style}
      onLoadedMetadata={seek}
      onError={() => setFailed(video)}
    />
  );
}

/** One frame of a video as a picture. All the cards of a list share it, and no decoder stays open. */
export function RecordingStill({ video, atSeconds, style, fallback }: FrameProps) {
  const [frame, setFrame] = useState<HTMLCanvasElement>();
  useEffect(() => {
    let wanted = true;
    void sharedFrame(video, atSeconds).then((taken) => wanted && setFrame(taken));
    return () => {
      wanted = false;
    };
  }, [video, atSeconds]);

  if (!frame) return fallback;
  const paint = (canvas: HTMLCanvasElement | null) => canvas?.getContext("2d")?.drawImage(frame, 0, 0);
  return <canvas ref={paint} width={frame.width} height={frame.height} style={style} />;
}

const STILL_WIDTH = 960;
let latest: { key: string; frame: Promise<HTMLCanvasElement | undefined> } | undefined;

function sharedFrame(address: string, atSeconds: number) {
  const key = `${address}#${atSeconds}`;
  if (latest?.key !== key) latest = { key, frame: takeFrame(address, atSeconds) };
  return latest.frame;
}

async function takeFrame(address: string, atSeconds: number): Promise<HTMLCanvasElement | undefined> {
  const video = Object.assign(document.createElement("video"), { src: address, currentTime: atSeconds });
  const found = await new Promise<boolean>((resolve) => {
    // On a busy computer a video may report its frame, its data and the end of its seeking in any order.
    let presented = false;
    const look = () =>
      presented && !video.seeking && video.readyState >= video.HAVE_CURRENT_DATA && resolve(true);
    video.requestVideoFrameCallback(() => {
      presented = true;
      look();
    });
    video.onloadeddata = video.onseeked = look;
    video.onerror = () => resolve(false);
  });
  if (!found) return undefined;
  const height = Math.round((STILL_WIDTH * video.videoHeight) / video.videoWidth);
  const canvas = Object.assign(document.createElement("canvas"), { width: STILL_WIDTH, height });
  canvas.getContext("2d")?.drawImage(video, 0, 0, STILL_WIDTH, height);
  video.removeAttribute("src");
  video.load();
  return canvas;
}
