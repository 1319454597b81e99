import { createStore } from "zustand";
import type { ClipRecord } from "#model/clip.ts";
import { cameraSecondAt } from "#model/editing/cameraClock.ts";
import type { SourceRange } from "#model/effectiveEdit.ts";
import { isVoiced } from "#model/exporting/voice.ts";
import type { Size } from "#model/geometry.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { cameraInExport } from "#model/layouts/layoutCamera.ts";
import { clipMediaUrl, clipWebcamUrl } from "../../logic/mediaAddresses.ts";
import { cameraOfDocument } from "../model/camera.ts";
import type { EditorState } from "../model/document.ts";
import { outputDurationSeconds } from "../model/plan.ts";
import { type PlayerCue, playheadCue, setPlayheadOutput, shownSeconds } from "../model/playhead.ts";
import { segmentViews } from "../model/view.ts";
import { CameraFollower } from "./cameraFollower.ts";
import { PreviewPlayer } from "./previewPlayer.ts";
import {
  crossedBoundary,
  describePreview,
  lookaheadDue,
  type PreviewSource,
  previewSourceFor,
  runsOn,
  runUpDue,
} from "./previewSource.ts";
import type { SegmentProxies } from "./segmentProxies.ts";
import { sizeOf } from "./videoElement.ts";

/** While the user scrubs, times and captions are drawn only this often: each time takes half a frame of the display. */
const CATCH_UP_MS = 70;

export interface PlaybackState {
  playing: boolean;
  /** The addresses of the files that would not play. */
  failedFiles: readonly string[];
  /** The sizes of the file's first picture and of the present one: a window can be resized while it is recorded. */
  firstSize?: Size;
  shownSize?: Size;
  /** The picture is an export's, which has the layout and all elements in it. */
  showsExport?: boolean;
  /** The output second that a scrubbing hand has reached, until the document has caught up with it. */
  hand?: number;
}

/** The document that is played. */
export interface PlaybackHost {
  readonly state: EditorState;
  readonly clip: ClipRecord;
  readonly layout: ClipLayout | undefined;
  seek(outputSeconds: number): void;
}

/**
 * Ties the player to the playhead. While it is paused the picture follows the playhead; while it plays the playhead
 * follows the picture, and each frame of the display looks whether the segment is over.
 */
export class Playback {
  readonly store = createStore<PlaybackState>(() => ({ playing: false, failedFiles: [] }));
  readonly camera = new CameraFollower(() => this.announcePicture());
  readonly player = new PreviewPlayer({
    onProgress: () => this.onProgress(),
    onStopped: () => this.setPlaying(false),
    onOpened: (size) => this.measure("firstSize", size),
    onSourceError: ({ src, proxyKey }) => {
      if (proxyKey) return this.proxies.markUnplayable(proxyKey);
      this.store.setState(({ failedFiles }) => ({ failedFiles: [...failedFiles, src] }));
      this.setPlaying(false);
      // The recording may be gone, and the exported video still there.
      this.follow();
    },
  });
  private readonly pictureListeners = new Set<() => void>();
  /** The source that the player was last sent to, or has reached by itself while playing. */
  private followed: PreviewSource | undefined;
  private clockIsMoving = false;
  private frame = 0;
  private catchUpTimer: number | undefined;

  constructor(
    private readonly host: PlaybackHost,
    private readonly proxies: SegmentProxies,
    private readonly platform: string,
  ) {}

  /** What plays at the playhead. A clip without a plan plays whole, and so does an export: it has been cut. */
  get source(): PreviewSource | undefined {
    const { host, cue } = this;
    const { failedFiles, hand = host.state.playheadOutputSeconds } = this.store.getState();
    const { src, framed } = describePreview(host.clip, failedFiles);
    if (!src) return undefined;
    if (cue && !framed) return this.sourceFor(cue, src);
    return { src, rate: 1, seek: cue ? hand : 0, end: Number.POSITIVE_INFINITY, isExport: framed };
  }

  /** To be called after every change of the document, the playhead, the clip or the proxies. */
  follow(): void {
    const { source, followed } = this;
    const moved = (["src", "seek", "rate"] as const).some((field) => source?.[field] !== followed?.[field]);
    // A recording that is joined anew comes back under the same address, and must be opened again.
    if (followed && !source) this.release();
    this.followed = source;
    if (source && moved && !this.clockIsMoving) this.player.dispatch({ kind: "want", source });
    this.followWithCamera();
  }

  toggle(): void {
    if (this.store.getState().playing) this.pause();
    else this.play();
  }

  private play(): void {
    const { host } = this;
    if (!this.source) return;
    if (host.state.playheadOutputSeconds >= outputDurationSeconds(host.state.segments)) host.seek(0);
    this.setPlaying(true);
  }

  pause(): void {
    if (!this.store.getState().playing) return;
    this.readClock();
    this.setPlaying(false);
  }

  /** While the user scrubs, picture and playhead follow at once; the document, and with it every text, a moment later. */
  scrubTo(outputSeconds: number): void {
    // Rounded as the document rounds it, so that nothing moves when the document catches up.
    const { playheadOutputSeconds: hand } = setPlayheadOutput(this.host.state, outputSeconds);
    this.store.setState({ hand });
    this.follow();
    this.catchUpTimer ??= window.setTimeout(() => this.catchUp(), CATCH_UP_MS);
  }

  /** Moves the document's playhead to where the user has scrubbed. */
  catchUp(): void {
    const { hand } = this.store.getState();
    clearTimeout(this.catchUpTimer);
    this.catchUpTimer = undefined;
    if (hand === undefined) return;
    this.host.seek(hand);
    this.store.setState({ hand: undefined });
  }

  /** Calls back whenever the chart or the camera may show something new. */
  onPicture(listener: () => void): () => void {
    this.pictureListeners.add(listener);
    return () => this.pictureListeners.delete(listener);
  }

  release(): void {
    clearTimeout(this.catchUpTimer);
    this.setPlaying(false);
    this.followed = undefined;
    this.player.release();
    this.camera.follow(undefined);
  }

  private get cue(): PlayerCue | undefined {
    const { hand } = this.store.getState();
    return playheadCue(hand === undefined ? this.host.state : setPlayheadOutput(this.host.state, hand));
  }

  private sourceFor(cue: PlayerCue, src: string): PreviewSource {
    return previewSourceFor(cue, src, this.proxies.store.getState().proxies, this.platform);
  }

  private setPlaying(playing: boolean): void {
    this.store.setState({ playing });
    this.player.dispatch({ kind: "intent", playing });
    this.followWithCamera();
    cancelAnimationFrame(this.frame);
    const onFrame = () => {
      this.frame = requestAnimationFrame(onFrame);
      this.readClock();
    };
    if (playing) this.frame = requestAnimationFrame(onFrame);
  }

  private onProgress(): void {
    const { player, store } = this;
    this.measure("shownSize", sizeOf(player.video));
    const showsExport = player.source?.isExport;
    if (showsExport !== store.getState().showsExport) store.setState({ showsExport });
    this.readClock();
    this.announcePicture();
  }

  private measure(which: "firstSize" | "shownSize", size: Size | undefined): void {
    const known = this.store.getState()[which];
    if (size && size.width > 0 && (known?.width !== size.width || known.height !== size.height))
      this.store.setState({ [which]: size });
  }

  private readClock(): void {
    const { host, player, source } = this;
    if (!player.isRunning || !source || this.store.getState().hand !== undefined) return;
    const { currentTime, ended } = player.video;
    const cue = playheadCue(host.state);
    if (!cue || source.isExport) {
      if (cue) this.moveClock(currentTime);
      if (ended) this.setPlaying(false);
      return;
    }
    const views = segmentViews(host.state.segments);
    const after = views[cue.segmentIndex + 1];
    const next =
      after &&
      this.sourceFor(
        { segmentIndex: after.index, segment: after.segment, sourceSeconds: after.segment.start },
        clipMediaUrl(host.clip.rawPath)!,
      );

    if (!ended && !crossedBoundary(currentTime, source)) {
      const { start, speed } = cue.segment;
      const played = source.proxyKey ? currentTime : Math.max(0, currentTime - start) / speed;
      this.moveClock(views[cue.segmentIndex]!.outputStart + played);
      if (!next || runsOn(source, next)) return;
      if (lookaheadDue(currentTime, source)) player.dispatch({ kind: "preload", source: next });
      if (runUpDue(currentTime, source)) player.runUp();
    } else if (next) {
      this.moveClock(after.outputStart);
      player.dispatch({ kind: runsOn(source, next) ? "run-on" : "want", source: next });
    } else {
      this.setPlaying(false);
      host.seek(outputDurationSeconds(host.state.segments));
    }
  }

  /** Moves the playhead to where the player is. `follow` must not send the player there meanwhile, or it would seek. */
  private moveClock(outputSeconds: number): void {
    this.clockIsMoving = true;
    this.host.seek(outputSeconds);
    this.clockIsMoving = false;
  }

  private followWithCamera(): void {
    const { clip, state, layout } = this.host;
    const src = clipWebcamUrl(clip);
    const { cue } = this;
    const { seen, heard } = cameraInExport(clip, cameraOfDocument(state), layout);
    if (!src || !cue || seen.length + heard.length === 0) {
      this.camera.follow(undefined);
      return;
    }
    const hadPicture = this.camera.picture;
    const at = shownSeconds(cue);
    const isIn = (stretches: SourceRange[]) =>
      stretches.some(({ start, end }) => start <= at + 0.0005 && at + 0.0005 < end);
    this.camera.follow({
      src,
      seconds: cameraSecondAt(clip, at),
      seen: isIn(seen),
      // An exported video has the sound in it already.
      heard: !this.source?.isExport && isVoiced(clip) && isIn(heard),
      speed: this.followed?.awaited ? this.followed.rate : cue.segment.speed,
      playing: this.store.getState().playing,
    });
    if (hadPicture !== this.camera.picture) this.announcePicture();
  }

  private announcePicture(): void {
    for (const listener of this.pictureListeners) listener();
  }
}
