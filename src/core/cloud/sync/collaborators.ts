import type { AccountApiClient } from "#core/account/index.ts";
import type { Clock, Logger, Sleep } from "#core/common/index.ts";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
import type { UploadSourceProvider } from "../sources/uploadSource.ts";
import type { SessionAddressCheck } from "../storage/sessionAddress.ts";
import type { CloudSyncJournal } from "./journal.ts";
import type { BlockedReason } from "./queueRules.ts";

/** What the upload queue is built with; each of its steps takes the few that it needs. */
export interface Collaborators {
  /** Whose queue it is. */
  accountId: string | null;
  api: Pick<AccountApiClient, "call" | "lastRequestId" | "serviceTime">;
  journal: CloudSyncJournal;
  gate: {
    /** Null while uploads may run. */
    blockedReason(): BlockedReason | null;
    mediaTracksConsented(): boolean;
    /** Whether new clips are uploaded without being asked for. */
    autoUploadEnabled(): boolean;
    /** Whether the clip counts as new for that. */
    isNewClip(clip: ClipRecord): boolean;
  };
  clips: {
    getClip(clipId: string): ClipRecord | undefined;
    /** What is in memory: for questions about all clips of many years. */
    getListedClip(clipId: string): ListedClip | undefined;
    /** Its record was lost, but the clip was not deleted, and may be back at the next start. */
    isClipMissing(clipId: string): boolean;
    /** Has library and folders note that something was done to the clip: settings from a backup lack it. */
    changeClip(
      clipId: string,
      change: (latest: ClipRecord) => Partial<ClipRecord> | undefined,
    ): Promise<unknown>;
  };
  sources: UploadSourceProvider;
  tell: { projectSaved(clipId: string): void };
  checkSessionAddress: SessionAddressCheck;
  appVersion: string;
  siteOrigin: string;
  clock: Clock;
  sleep: Sleep;
  logger: Logger;
}
