import { readdir, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { DesktopEvent } from "#contract/desktopApi.ts";
import type { ObjectKind } from "#contract/service/clips.ts";
import type { AccountState } from "#core/account/index.ts";
import { exists, isInside, sha256Of } from "#core/common/index.ts";
import {
  type ClipChanges,
  type ClipStore,
  isClipId,
  type LayoutStore,
  movedClip,
} from "#core/library/index.ts";
import type { RenderService } from "#core/render/index.ts";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
import type { CloudAccount } from "../cloudAccount.ts";
import type { CloudRenderService } from "../render/cloudRenderService.ts";
import { isInObjectStore } from "../storage/sessionAddress.ts";
import {
  downloadInRoom,
  downloadVerified,
  type ExpectedFile,
  holdsFile,
  type RoomForFiles,
} from "../storage/verifiedDownload.ts";
import type { CloudClipSync } from "../sync/cloudClipSync.ts";

export const NOT_THE_OWNER = "Sign in to the account that owns this cloud clip.";

const ADDRESS_DEADLINE_MS = 30_000;
const DOWNLOAD_FAILURES = {
  refused: (status: number) => `The cloud recording download failed (${status}). Retry to reconnect.`,
  tooLong: "The cloud recording exceeded its verified size.",
  damaged: "The downloaded recording did not pass its integrity check. Retry to download it again.",
};

export interface RemoteLibraryOptions {
  /** The upload queue also hears what the service lists. */
  account: CloudAccount & {
    readonly cloud: Pick<
      CloudClipSync,
      "beforeListing" | "correctSymbol" | "saveProjectEdits" | "noteTaken" | "noteGone"
    >;
    readonly state: Pick<AccountState, "section">;
  };
  store: ClipStore;
  clips: ClipChanges;
  layouts: LayoutStore;
  renderer: Pick<RenderService, "probe" | "createClipThumbnail">;
  room: RoomForFiles;
  /** This computer's cloud exports, once those go on. */
  exports?: Pick<CloudRenderService, "unsettledEdits" | "beganAt">;
}

export type CloudClip = ClipRecord & Required<Pick<ClipRecord, "cloudSource">>;

/** One account's reach into the library, for as long as it stays signed in. After that it writes and tells nothing. */
export class AccountClips {
  readonly cacheRoot: string;
  /**
   * Clips whose project has been read for its trade. Some have none, or one that cannot be read, so each is read only
   * once.
   */
  readonly askedForTrade = new Set<string>();
  /** The newest version that was read of each clip recorded here. */
  readonly versionsRead = new Map<string, number>();
  /** Clips that the service does not save with such news as a design of their layout. */
  readonly refusedNews = new Set<string>();
  /** Tickers that the service does not take, so that each is offered only once. */
  readonly refusedTickers = new Set<string>();
  private readonly signedIn = new AbortController();

  constructor(
    readonly accountId: string,
    readonly use: RemoteLibraryOptions,
    private readonly emit: (event: DesktopEvent) => void,
  ) {
    const folder = sha256Of(accountId);
    this.cacheRoot = join(use.account.directory, "editable-clips", folder);
  }

  get isOwner(): boolean {
    return !this.signedIn.signal.aborted && this.use.account.session.accountId === this.accountId;
  }

  assertOwner(): void {
    if (!this.isOwner) throw new Error(NOT_THE_OWNER);
  }

  /** Stops all work that runs `within` this. */
  close(): void {
    this.signedIn.abort(new Error(NOT_THE_OWNER));
  }

  /** Runs work under a signal that also fires at the sign-out, and after `limitMs`. */
  async within<T>(
    limitMs: number,
    work: (signal: AbortSignal) => Promise<T>,
    stop = new AbortController(),
  ): Promise<T> {
    const late = () => stop.abort(new Error("The cloud took too long to answer. Retry to reconnect."));
    const timer = setTimeout(late, limitMs).unref();
    try {
      return await work(AbortSignal.any([stop.signal, this.signedIn.signal]));
    } finally {
      clearTimeout(timer);
    }
  }

  directoryFor(clipId: string): string {
    if (!isClipId(clipId)) throw new Error("Invalid editable cloud clip.");
    return join(this.cacheRoot, clipId);
  }

  /** Downloads lie in the settings folder, and are found after that has moved, as to a new computer. */
  async followDownloads(): Promise<void> {
    const { store } = this.use;
    const follow = async (clip: ClipRecord) => {
      const file = clip.rawPath ?? clip.thumbnailPath ?? "";
      const [earlier, directory] = [dirname(file), this.directoryFor(clip.id)];
      const hasMoved =
        basename(earlier) === clip.id &&
        !(await exists(file)) &&
        (await exists(join(directory, basename(file))));
      if (hasMoved) await store.upsertClip(await movedClip(clip, directory, earlier));
    };
    const isElsewhere = ({ cloudSource, rawPath, thumbnailPath }: ListedClip) =>
      cloudSource?.accountId === this.accountId &&
      !isInside(rawPath ?? thumbnailPath ?? this.cacheRoot, this.cacheRoot);
    await Promise.allSettled(store.getClips(isElsewhere).map(follow));
  }

  /**
   * Deletes the downloads of clips that were deleted right before a quit, or whose own folder has been put into "Clips".
   * Exports that were made from those stay.
   */
  async removeLeftovers(): Promise<void> {
    const { store } = this.use;
    const namesIn = (folder: string) => readdir(folder).catch(() => []);
    for (const id of await namesIn(this.cacheRoot)) {
      const clip = store.getClip(id);
      if (clip ? clip.cloudSource : !store.isClipDeleted(id)) continue;
      const folder = join(this.cacheRoot, id);
      const names = clip && (await namesIn(folder)).filter((name) => name !== "exports");
      const paths = names?.map((name) => join(folder, name)) ?? [folder];
      for (const path of paths) await rm(path, { recursive: true, force: true }).catch(() => {});
      if (!clip) await store.finishDeletion(id).catch(() => {});
    }
  }

  /** The stored clip, if it came from this account's cloud library. */
  find(id: string): CloudClip | undefined {
    const clip = this.use.store.getClip(id);
    return clip?.cloudSource?.accountId === this.accountId ? (clip as CloudClip) : undefined;
  }

  async change(id: string, fields: Partial<ClipRecord>): Promise<ClipRecord> {
    this.assertOwner();
    const changed = await this.use.clips.apply(id, () => fields);
    this.assertOwner();
    return changed;
  }

  send(event: DesktopEvent): void {
    this.assertOwner();
    this.emit(event);
  }

  /** Brings one object of a clip to `path`, unless it lies there already. */
  async download(
    clipId: string,
    object: ExpectedFile & { object_kind: ObjectKind },
    path: string,
    signal: AbortSignal,
    onProgress?: (bytes: number) => void,
  ): Promise<void> {
    if (await holdsFile(path, object, signal)) return onProgress?.(object.bytes);
    const receive = async (until: AbortSignal) => {
      const { api } = this.use.account;
      const wanted = { object_kind: object.object_kind, disposition: "attachment" } as const;
      this.assertOwner();
      const { url, size } = await api.call((client) =>
        client.createClipDownloadUrl(clipId, wanted, { signal: until, totalTimeoutMs: ADDRESS_DEADLINE_MS }),
      );
      this.assertOwner();
      if (!isInObjectStore(url, api.origin))
        throw new Error("The cloud recording download destination is invalid.");
      if ((size ?? object.bytes) !== object.bytes)
        throw new Error("The cloud recording changed before its download.");
      await downloadVerified(url, path, object, { signal: until, onProgress, failures: DOWNLOAD_FAILURES });
    };
    // Stills are too small to matter.
    if (object.object_kind === "thumbnail") return receive(signal);
    return downloadInRoom(this.use.room, object.bytes, path, signal, receive);
  }
}
