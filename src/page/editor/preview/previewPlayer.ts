import type { Size } from "#model/geometry.ts";
import {
  isRolling,
  otherSlot,
  type PlayerCommand,
  type PlayerEvent,
  type PlayerSwapState,
  playerSwapReducer,
  type Slot,
} from "./playerSwap.ts";
import { type PreviewSource, RUN_UP_SECONDS } from "./previewSource.ts";
import {
  createVideo,
  openFile,
  releaseVideo,
  SEEK_LEAD_SECONDS,
  sizeOf,
  start,
  stop,
} from "./videoElement.ts";

/** A slot that never becomes ready is shown after this long all the same. */
const SWAP_DEADLINE_MS = 4000;

export interface PlayerListener {
  /** The visible element has a new picture, or its clock has moved. */
  onProgress(): void;
  /** Something outside the editor, such as a media key, stopped the visible element. */
  onStopped(): void;
  /** A recording, not a proxy, was opened; its first picture has this size. */
  onOpened(size: Size): void;
  onSourceError(source: PreviewSource): void;
}

/** The two stacked video elements of the stage, steered by `playerSwapReducer`. */
export class PreviewPlayer {
  readonly videos: Record<Slot, HTMLVideoElement> = { a: this.createSlot("a"), b: this.createSlot("b") };
  private state: PlayerSwapState = { active: "a", playing: false };
  /** Where a slot seeks next, once its running seek is done. If that were cancelled, a scrub would show no pictures. */
  private readonly nextSeek: Partial<Record<Slot, number>> = {};
  private deadline: number | undefined;

  constructor(private readonly listener: PlayerListener) {
    this.markActive();
  }

  get video(): HTMLVideoElement {
    return this.videos[this.state.active];
  }

  get source(): PreviewSource | undefined {
    return this.state.showing;
  }

  /** The visible element is where it was told to be, so its time is that of the edit. */
  get isRunning(): boolean {
    const { state, video } = this;
    return isRolling(state) && this.nextSeek[state.active] === undefined && !video.seeking;
  }

  dispatch(event: PlayerEvent): void {
    const before = this.state;
    const [state, command] = playerSwapReducer(before, event);
    if (state === before) return;
    this.state = state;
    if (command) this.obey(command);
    this.roll();
    this.watchDeadline();
    if (state.active === before.active) return;
    this.markActive();
    this.listener.onProgress();
  }

  /** Called for each frame just before a cut: the waiting video starts unseen, and is stopped if it gets ahead of the cut. */
  runUp(): void {
    const { active, standby } = this.state;
    if (standby?.phase !== "ready") return;
    const video = this.videos[otherSlot(active)];
    const { seek, end, rate } = standby.source;
    const step = RUN_UP_SECONDS * rate;
    if (video.currentTime > seek + step || end - seek < 4 * step) stop(video);
    else start(video);
  }

  release(): void {
    this.state = { active: this.state.active, playing: false };
    this.watchDeadline();
    for (const video of Object.values(this.videos)) releaseVideo(video);
  }

  private createSlot(slot: Slot): HTMLVideoElement {
    const isActive = () => slot === this.state.active;
    const video = createVideo(() => isActive() && this.listener.onProgress());
    video.className = "ce-video";
    video.dataset.slot = slot;
    const sourceOf = () => (isActive() ? this.state.showing : this.state.standby?.source);
    video.addEventListener("loadedmetadata", () => {
      const source = sourceOf();
      // What is no longer wanted may have been a proxy.
      if (source && !source.proxyKey) this.listener.onOpened(sizeOf(video));
    });
    // "resize" can come after the picture that has the new size, which would be stretched until the next one.
    for (const type of ["loadedmetadata", "loadeddata", "canplay", "seeked", "resize"])
      video.addEventListener(type, () => this.onSettled(slot));
    // A hidden window gets no frames, but these events still come.
    for (const type of ["timeupdate", "ended"])
      video.addEventListener(type, () => isActive() && this.isRunning && this.listener.onProgress());
    video.addEventListener("pause", () => {
      if (isActive() && this.isRunning && video.paused && !video.ended) this.listener.onStopped();
    });
    video.addEventListener("error", () => {
      const source = sourceOf();
      releaseVideo(video);
      if (!source) return;
      this.dispatch({ kind: "failed", slot });
      this.listener.onSourceError(source);
    });
    return video;
  }

  private obey({ type, slot, source }: PlayerCommand): void {
    const video = this.videos[slot];
    const isNewFile = openFile(video, source.src);
    video.playbackRate = source.rate;
    if (type === "retime") return;
    // A file opens at its start; to seek there would decode its first pictures twice.
    this.nextSeek[slot] = isNewFile && source.seek === 0 ? undefined : source.seek + SEEK_LEAD_SECONDS;
    this.seekWhenFree(slot);
  }

  private seekWhenFree(slot: Slot): void {
    const video = this.videos[slot];
    const seconds = this.nextSeek[slot];
    if (seconds === undefined || video.seeking || video.readyState < video.HAVE_METADATA) return;
    this.nextSeek[slot] = undefined;
    video.currentTime = seconds;
  }

  private onSettled(slot: Slot): void {
    const video = this.videos[slot];
    const { active, standby, playing } = this.state;
    if (!video.seeking && video.readyState >= video.HAVE_CURRENT_DATA) {
      // While someone scrubs, the seeks never end, so a picture shows even if the next seek already waits.
      const good = this.nextSeek[slot] === undefined || (standby?.phase === "due" && !playing);
      if (slot === active) this.listener.onProgress();
      else if (good) this.dispatch({ kind: "standby-ready" });
    }
    this.seekWhenFree(slot);
    this.roll();
  }

  private roll(): void {
    stop(this.videos[otherSlot(this.state.active)]);
    if (!isRolling(this.state)) stop(this.video);
    else if (this.isRunning) start(this.video);
  }

  private watchDeadline(): void {
    if (this.state.standby?.phase === "due") {
      this.deadline ??= window.setTimeout(() => this.dispatch({ kind: "standby-ready" }), SWAP_DEADLINE_MS);
    } else {
      clearTimeout(this.deadline);
      this.deadline = undefined;
    }
  }

  private markActive(): void {
    for (const [slot, video] of Object.entries(this.videos))
      video.dataset.active = String(slot === this.state.active);
  }
}
