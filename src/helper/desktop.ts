import type { SourceOwner } from "#contract/helperProtocol.ts";
import type { Picture, Size } from "./picture.ts";

/** Where the helper's pictures come from: the real screens and windows, or drawn ones. */
export interface Desktop {
  /** The system's name. On "win32" the bounds of sources are in pixels, elsewhere in points. */
  readonly platform: string;
  mayRecord(): Promise<boolean>;
  /** Whether the system lets the helper control other applications. The helper never does so. */
  mayControl(): Promise<boolean>;
  /** Has the system ask the trader for the permission to record, where it needs one. Answers whether it was given. */
  askToRecord(): Promise<boolean>;
  list(): SourceEntry[];
  /** Fails with a sentence when there is no such source, or when it belongs to another program by now. */
  open(sourceId: string, owner?: SourceOwner): Source;
  /** Brings a window to the front. */
  activate(sourceId: string): Promise<{ raised: boolean; detail: string }>;
}

export interface SourceEntry extends Size, SourceOwner {
  /** "window:<n>" or "screen:<n>" */
  id: string;
  name: string;
  bundleId?: string;
  x: number;
  y: number;
  displayId?: number;
  isCapturable: boolean;
  isOnScreen?: boolean;
  isActive?: boolean;
}

/** The source may never show anything again. A program that is opened anew has another window. */
export class SourceGone extends Error {
  constructor(what: "window" | "program") {
    super(
      what === "window"
        ? "The recorded window is closed or hidden. If it does not come back, end the session and choose the window again."
        : "The recorded program was closed, so nothing is recorded. Open it again, then end the session and choose its window again.",
    );
  }
}

export interface Source {
  readonly appName?: string;
  /** The most pictures to take in a second, and the most frames a second of the video, whatever the settings say. */
  readonly limits?: { pictures: number; frames: number };
  /** Asked anew each time, as a window's title changes with the chart in it. */
  name(): string;
  /** Fails with a sentence for the trader while there is nothing to see: as `SourceGone` once its window is gone. */
  take(): Promise<Picture>;
}
