import { isGone } from "#core/account/index.ts";
import { OPENING_DEADLINE_MS } from "#core/cloud/index.ts";
import { describeError, withTimeLimit } from "#core/common/index.ts";
import { isFolderAway } from "#core/library/index.ts";
import { type ClipRecord, type ListedClip, remoteClipNeedsDownload } from "#model/clip.ts";
import { receiptOf } from "#model/receipts.ts";
import { mayUse } from "../cloudClips.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";
import type { ProjectStates } from "./projectStates.ts";

const POST_DEADLINE_MS = 30_000;

/** Brings what was last done to a clip on any computer, before this one shows it or makes a video of it. */
export class LatestEdits {
  constructor(
    private readonly services: Pick<Services, "store" | "account" | "remote">,
    private readonly projects: ProjectStates,
    private readonly events: PageEvents,
  ) {}

  /** For the editor. Downloads the clip of another computer, or one whose folder is away. */
  async open(id: string, takeLatest?: boolean): Promise<ClipRecord> {
    const { store, remote } = this.services;
    if (!remote) throw new Error("Sign in to download editable cloud recordings.");
    const clip = store.getClip(id);
    if (!clip || clip.cloudSource) return remote.ensure(id, takeLatest);
    const { revision } = await this.projects.read(id, OPENING_DEADLINE_MS);
    if (!revision) return store.getClip(id) ?? clip;
    return (await isFolderAway(clip)) ? remote.ensureAway(id) : remote.refreshLocalProject(id, takeLatest);
  }

  /**
   * For videos that are about to be made. Without a connection they show the clips as they are here. What is made for
   * everybody waits longer for a slow service, or for a large library.
   */
  async bring(ids: readonly string[], isForPost = false): Promise<void> {
    const { store, account, remote } = this.services;
    const accountId = account?.session.accountId;
    if (!remote || !accountId) return;
    const isSynced = (clip: ListedClip) =>
      ids.includes(clip.id) &&
      (clip.cloudSource ? mayUse(account, clip) : receiptOf(clip, accountId)?.revision !== undefined);
    const synced = store.getClips(isSynced).filter((clip) => !remoteClipNeedsDownload(clip));
    const answers = await Promise.allSettled(synced.map(({ id }) => remote.follow(id)));
    // A layout may have been changed on another computer, which tells of it with any of its clips.
    await withTimeLimit(remote.refresh(true), isForPost ? POST_DEADLINE_MS : OPENING_DEADLINE_MS, "").catch(
      () => {},
    );
    // A clip that was deleted from the cloud stays as it is here.
    const failed = answers.find((answer) => answer.status === "rejected" && !isGone(answer.reason));
    if (failed)
      this.events.notify({
        level: "warning",
        title: "Could not check the latest saved version",
        message: `${describeError((failed as PromiseRejectedResult).reason)} The video shows your edit as it is on this computer.`,
      });
  }
}
