import { EventEmitter } from "node:events";
import type { DesktopEvent } from "#contract/desktopApi.ts";
import { cloudLacks } from "#contract/projectState.ts";
import { isPassing, toDesktopApiError } from "#core/account/index.ts";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
import { receiptOf } from "#model/receipts.ts";
import { hasStaleProject, revisionOf } from "../sources/receipt.ts";
import { UploadError } from "../storage/uploadError.ts";
import { ProjectConflict } from "../sync/steps/projectRules.ts";
import { AccountClips, NOT_THE_OWNER, type RemoteLibraryOptions } from "./accountClips.ts";
import { listAsDownload } from "./awayClip.ts";
import { sendNewsOfDesigns } from "./designNews.ts";
import { Hydration } from "./hydration.ts";
import { keepDownloadsOfDeleted, listCloudClips } from "./listing.ts";
import { refreshLocalEdit } from "./localEdit.ts";
import { ThumbnailQueue } from "./thumbnailQueue.ts";
import { settleTicker } from "./tickers.ts";

const LISTING_PAUSE_MS = 30_000;
const HYDRATION_DEADLINE_MS = 20 * 60_000;
const EDIT_REFRESH_DEADLINE_MS = 30_000;

/** Who follows a clip's news needs less than who opens it, or who takes the other computer's edit for the own one. */
type Purpose = "follow" | "open" | "take latest";

/** All that is under way for the signed-in account; it ends with the sign-out. */
interface SignIn {
  owned: AccountClips;
  thumbnails: ThumbnailQueue;
  /** By clip id. */
  tasks: Map<string, { purpose: Purpose; stop: AbortController; result: Promise<ClipRecord> }>;
  /** Ends once all clips are read, and their downloads found. */
  found: Promise<void>;
  listing?: Promise<void>;
  /** Ends once all new designs have been sent. */
  sending: Promise<void>;
  listedAt: number;
}

/** The clips that the account's other computers have synced: listed here, and downloaded when they are opened. */
export class RemoteClipLibrary extends EventEmitter<{ event: [DesktopEvent] }> {
  private signIn?: SignIn;
  private disposed = false;

  constructor(private readonly options: RemoteLibraryOptions) {
    super();
  }

  /** To be called before the first clip is listed or opened. */
  attachExports(exports: RemoteLibraryOptions["exports"]): void {
    this.options.exports = exports;
  }

  /** The page may load files from the signed-in account's cache, and from no other's. */
  mediaRoots(): string[] {
    const signIn = this.followAccount();
    return signIn ? [signIn.owned.cacheRoot] : [];
  }

  /** Holds everything of a cloud clip that is on this computer. */
  directoryFor({ id, cloudSource }: ClipRecord): string {
    if (!cloudSource) throw new Error("Invalid editable cloud clip.");
    return this.signInOf(cloudSource).owned.directoryFor(id);
  }

  /** Follows a change of account at once; lists at most twice a minute, unless somebody waits for the news. */
  async refresh(isAwaited = false): Promise<void> {
    // One that runs already may have passed the clip whose news are awaited.
    if (isAwaited) await this.followAccount()?.listing?.catch(() => {});
    const signIn = this.followAccount();
    // A clock that was set back is no reason to wait for hours.
    const isDue = signIn && (isAwaited || Math.abs(Date.now() - signIn.listedAt) >= LISTING_PAUSE_MS);
    if (isDue && !signIn.listing) {
      signIn.listedAt = Date.now();
      // What is listed is compared with every clip.
      signIn.listing = signIn.found
        .then(() => this.list(signIn))
        .finally(() => {
          signIn.listing = undefined;
        });
    }
    await signIn?.listing;
  }

  /**
   * The cloud clip with its recordings on this computer, and its newest saved edit. An edit that was made here and is
   * not saved in the cloud stays, unless the latest is to take its place.
   */
  async ensure(id: string, takeLatest = false): Promise<ClipRecord> {
    const owner = this.options.store.getClip(id)?.cloudSource;
    if (!owner) throw new Error("That editable cloud clip is no longer in the library.");
    const purpose = takeLatest ? "take latest" : "open";
    return this.task(owner, id, purpose, HYDRATION_DEADLINE_MS, (owned, signal) =>
      new Hydration(owned, id, signal, takeLatest).run(),
    );
  }

  /** The clip of this computer with its recording from the cloud, as its own folder is away. */
  async ensureAway(id: string): Promise<ClipRecord> {
    const owner = this.ownerOf(id);
    if (!owner) throw new Error("That local clip has no saved cloud project.");
    const { owned } = this.signInOf(owner);
    await owned.within(EDIT_REFRESH_DEADLINE_MS, (signal) => listAsDownload(owned, id, signal));
    return this.ensure(id);
  }

  /** The clip of this computer with the newest edit that was saved on any. */
  async refreshLocalProject(id: string, takeLatest = false): Promise<ClipRecord> {
    const owner = this.ownerOf(id);
    if (!owner || this.options.store.getClip(id)?.cloudSource)
      throw new Error("That local clip has no saved cloud project.");
    const purpose = takeLatest ? "take latest" : "open";
    return this.task(owner, id, purpose, EDIT_REFRESH_DEADLINE_MS, (owned, signal) =>
      refreshLocalEdit(owned, id, signal, takeLatest),
    );
  }

  /**
   * The clip with the newest edit and ticker that were chosen on any computer, while it stays as it is on the screen. Fails
   * when the cloud cannot be asked.
   */
  async follow(id: string): Promise<ClipRecord> {
    const owner = this.ownerOf(id);
    if (!owner) throw new Error("That clip has no saved cloud project.");
    return this.task(owner, id, "follow", HYDRATION_DEADLINE_MS, async (owned, signal) => {
      const ticker = settleTicker(owned, id, signal);
      const edited = owned.find(id)
        ? new Hydration(owned, id, signal, false).follow()
        : refreshLocalEdit(owned, id, signal, false);
      await Promise.all([ticker, edited]);
      return this.options.store.getClip(id) ?? edited;
    });
  }

  /**
   * Saves the clips of other computers with what is new though nobody has edited them: a design of their layout, or a post.
   * The upload queue does so with those that were recorded here.
   */
  async sendNews(): Promise<void> {
    const signIn = this.followAccount();
    if (!signIn) return;
    signIn.sending = signIn.sending
      .then(() => this.saveStaleProjects(signIn.owned))
      .then(() => sendNewsOfDesigns(signIn.owned))
      .catch(() => {});
    await signIn.sending;
  }

  /** Has the clip's files on this computer removed, and nothing in the cloud. */
  async removeCache<Removed>(
    clip: ClipRecord,
    remove: (directory: string) => Promise<Removed>,
  ): Promise<Removed> {
    const directory = this.directoryFor(clip);
    const task = this.signIn?.tasks.get(clip.id);
    task?.stop.abort();
    await Promise.allSettled([task?.result, this.signIn?.thumbnails.remove(clip.id)]);
    return remove(directory);
  }

  dispose(): void {
    this.disposed = true;
    this.removeAllListeners();
    this.followAccount();
  }

  private async list({ owned, thumbnails }: SignIn): Promise<void> {
    await keepDownloadsOfDeleted(owned);
    const behind = await listCloudClips(owned, (cloud) => thumbnails.add(cloud));
    for (const id of behind) if (owned.isOwner) await this.follow(id).catch(() => {});
    void this.sendNews();
  }

  private async saveStaleProjects(owned: AccountClips): Promise<void> {
    const { store, account, exports } = this.options;
    const { accountId, refusedNews } = owned;
    const isStale = (clip: ListedClip) =>
      clip.cloudSource?.accountId === accountId &&
      hasStaleProject(clip, accountId) &&
      !refusedNews.has(clip.id);
    const save = async (id: string) => {
      const clip = owned.find(id);
      if (!clip || !isStale(clip) || cloudLacks(clip, accountId) !== "nothing") return;
      const expectedRevision = revisionOf(clip, accountId);
      const exporting = await exports?.unsettledEdits(id);
      await account.cloud.saveProjectEdits(id, { expectedRevision, exporting });
    };
    for (const { id } of store.listClips(isStale)) {
      try {
        await save(id).catch(async (error) => {
          if (!(error instanceof ProjectConflict)) throw error;
          await this.follow(id);
          await save(id);
        });
      } catch (error) {
        if (error instanceof UploadError) refusedNews.add(id);
        // The next listing goes on with it.
        else if (!owned.isOwner || isPassing(toDesktopApiError(error))) return;
      }
    }
  }

  /** Runs the work after what the clip's task does already, or joins that where it serves the purpose. */
  private async task(
    owner: { accountId: string },
    id: string,
    purpose: Purpose,
    limitMs: number,
    work: (owned: AccountClips, signal: AbortSignal) => Promise<ClipRecord>,
  ): Promise<ClipRecord> {
    const { owned, tasks } = this.signInOf(owner);
    for (let running = tasks.get(id); running; running = tasks.get(id)) {
      if (purpose === "follow" || purpose === running.purpose) return running.result;
      await running.result.catch(() => {});
    }
    const stop = new AbortController();
    const result = owned
      .within(limitMs, (signal) => work(owned, signal), stop)
      .finally(() => tasks.delete(id));
    tasks.set(id, { purpose, stop, result });
    return result;
  }

  /** Whose cloud library has the clip. If several accounts have it, that is the one that is signed in. */
  private ownerOf(id: string): { accountId: string } | undefined {
    const { store, account } = this.options;
    const clip = store.getClip(id);
    return clip && (clip.cloudSource ?? receiptOf(clip, account.session.accountId) ?? clip.cloudProject);
  }

  private signInOf({ accountId }: { accountId: string }): SignIn {
    const signIn = this.followAccount();
    if (signIn?.owned.accountId !== accountId) throw new Error(NOT_THE_OWNER);
    return signIn;
  }

  /** Hides the cloud clips of whoever left and shows those of whoever came. Their records and files stay. */
  private followAccount(): SignIn | undefined {
    const { account, store } = this.options;
    const accountId = (!this.disposed && account.session.accountId) || undefined;
    const left = this.signIn?.owned;
    if (accountId === left?.accountId) return this.signIn;
    const send = (event: DesktopEvent) => void this.emit("event", event);
    left?.close();
    const owned = accountId ? new AccountClips(accountId, this.options, send) : undefined;
    void owned?.removeLeftovers();
    const found = Promise.all([store.whole, accountId && this.takeStarters(accountId)]).then(() =>
      owned?.followDownloads(),
    );
    this.signIn = owned && {
      found,
      owned,
      thumbnails: new ThumbnailQueue(owned),
      tasks: new Map(),
      listedAt: 0,
      sending: Promise.resolve(),
    };

    // At a start the page has the newest clips before the others are read.
    void found.then(() => {
      if (accountId === this.signIn?.owned.accountId) this.showClipsOf(accountId);
    });
    return this.signIn;
  }

  private async takeStarters(accountId: string): Promise<void> {
    const payload = await this.options.layouts.belongTo(accountId).catch(() => undefined);
    if (payload) this.emit("event", { type: "layouts-changed", payload });
  }

  private showClipsOf(accountId: string | undefined): void {
    const send = (event: DesktopEvent) => void this.emit("event", event);
    const cloudClips = this.options.store.getClips((clip) => clip.cloudSource !== undefined);
    const isShown = (clip: ClipRecord) => clip.cloudSource?.accountId === accountId;
    const ids = cloudClips.filter((clip) => !isShown(clip)).map(({ id }) => id);
    if (ids.length > 0) send({ type: "clips-removed", payload: { ids, transient: true } });
    for (const payload of cloudClips.filter(isShown)) {
      send({ type: "clip-created", payload });
      const isOpened = this.signIn?.tasks.has(payload.id);
      if (payload.cloudSource?.downloadState === "downloading" && !isOpened) this.noteInterrupted(payload);
    }
  }

  /** A download that a quit or a sign-out has cut off is begun again when the clip is opened, and not before. */
  private noteInterrupted({ id, cloudSource }: ClipRecord): void {
    const downloadState = cloudSource!.sourceSha256 ? "ready" : "pending";
    this.signIn?.owned.change(id, { cloudSource: { ...cloudSource!, downloadState } }).catch(() => {});
  }
}
