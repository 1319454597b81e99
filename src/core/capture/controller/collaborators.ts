import type { SteadyClock } from "#contract/steadyClock.ts";
import type { ClipStore, ClipVault } from "#core/library/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { LevelChange, TradeSession } from "#model/trade.ts";

/** What capture needs of the library. */
export type CaptureLibrary = Pick<
  ClipStore,
  | "getSettings"
  | "updateSettings"
  | "getClip"
  | "getClips"
  | "upsertClip"
  | "isClipDeleted"
  | "isUnread"
  | "whole"
  | "getLastWriteError"
  | "getOpenTrade"
  | "setOpenTrade"
  | "clearOpenTrade"
  | "getOpenPosition"
  | "getLeftPositions"
  | "forgetOpenPosition"
>;

export interface CaptureControllerOptions {
  /** The user's Videos folder; the capture cache and the camera recordings lie in its "Velmora" folder. */
  videosFolder: string;
  /** Copies finished clips into folders of their own; without it they stay in the capture cache. */
  vault?: Pick<ClipVault, "adopt" | "isAdopted" | "writeSidecar">;
  /** Deletes what can be made again until so many bytes are free on the disk, or by default enough for some minutes. */
  makeRoom?: (bytes?: number) => Promise<void>;
  /** Makes the picture by which the library shows the clip. */
  createThumbnail?: (clip: ClipRecord) => Promise<string | undefined>;
  recordTradeActivity?: (
    type: "trade_started" | "trade_exited",
    session: TradeSession,
    clip: ClipRecord,
  ) => Promise<void>;
  recordLevelActivity?: (session: TradeSession, clip: ClipRecord, change: LevelChange) => Promise<void>;
  clock?: SteadyClock;
  closeHoldSeconds?: number;
}
