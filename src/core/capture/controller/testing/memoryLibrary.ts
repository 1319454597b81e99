import type { ClipRecord, OpenTradeSnapshot } from "#model/clip.ts";
import { type AppSettings, DEFAULT_SETTINGS } from "#model/settings.ts";
import type { CaptureLibrary } from "../collaborators.ts";

/** A library that never touches the disk, for replays that are faster than any disk. */
export class MemoryLibrary implements CaptureLibrary {
  readonly clips = new Map<string, ClipRecord>();
  private openTrade?: OpenTradeSnapshot;
  private readonly settings: AppSettings = { ...DEFAULT_SETTINGS, recordMode: "rolling" };

  getSettings = () => this.settings;
  updateSettings = async () => this.settings;
  getClip = (id: string) => this.clips.get(id);
  getClips: CaptureLibrary["getClips"] = (isWanted = () => true) => [...this.clips.values()].filter(isWanted);
  readonly isUnread = false;
  readonly whole = Promise.resolve();
  isClipDeleted = () => false;
  getLastWriteError = () => undefined;
  getOpenTrade = () => this.openTrade;
  getOpenPosition = () => undefined;
  getLeftPositions = () => [];
  forgetOpenPosition = () => {};

  async upsertClip(clip: ClipRecord): Promise<void> {
    this.clips.set(clip.id, clip);
  }

  async setOpenTrade(snapshot: OpenTradeSnapshot): Promise<void> {
    this.openTrade = snapshot;
  }

  async clearOpenTrade(): Promise<void> {
    this.openTrade = undefined;
  }
}
