import { clamp } from "#model/clamp.ts";
import { FASTEST_HEARD_SPEED } from "#model/editing/outputTime.ts";
import { createVideo, openFile, releaseVideo, SEEK_LEAD_SECONDS, start, stop } from "./videoElement.ts";

/** A playing camera runs freely and is only corrected for drift; a paused one is exact to the frame. */
const PLAYING_TOLERANCE_SECONDS = 0.25;
const PAUSED_TOLERANCE_SECONDS = 0.015;

export interface CameraCue {
  src: string;
  /** In the camera's recording; negative before it begins. */
  seconds: number;
  speed: number;
  playing: boolean;
  /** Whether the edit shows the camera here, and lets it be heard. */
  seen: boolean;
  heard: boolean;
}

/** Plays the camera's recording in step with the playhead, for the canvases that draw it. It never moves the playhead. */
export class CameraFollower {
  private readonly video: HTMLVideoElement;
  private cue: CameraCue | undefined;

  constructor(onPicture: () => void) {
    this.video = createVideo(onPicture);
    for (const type of ["loadedmetadata", "loadeddata", "seeked"])
      this.video.addEventListener(type, () => {
        onPicture();
        if (this.cue) this.follow(this.cue);
      });
  }

  /** The camera's picture. None for moments when the camera did not record, where the export shows none either. */
  get picture(): HTMLVideoElement | undefined {
    return this.cue?.seen && this.ran ? this.video : undefined;
  }

  private get ran(): boolean {
    const { cue, video } = this;
    return cue !== undefined && cue.seconds >= 0 && !(cue.seconds > video.duration);
  }

  follow(cue: CameraCue | undefined): void {
    const { video } = this;
    if (!cue && this.cue) releaseVideo(video);
    this.cue = cue;
    if (!cue) return;
    openFile(video, cue.src);
    if (video.readyState < video.HAVE_METADATA) return;

    const rate = clamp(cue.speed, 0.1, 16);
    const target = clamp(cue.seconds + SEEK_LEAD_SECONDS, 0, video.duration);
    const tolerance = cue.playing ? PLAYING_TOLERANCE_SECONDS * Math.max(1, rate) : PAUSED_TOLERANCE_SECONDS;
    if (!video.seeking && Math.abs(video.currentTime - target) > tolerance) video.currentTime = target;
    if (video.playbackRate !== rate) video.playbackRate = rate;
    video.muted = !cue.heard || cue.speed > FASTEST_HEARD_SPEED;
    if (cue.playing && this.ran) start(video);
    else stop(video);
  }
}
