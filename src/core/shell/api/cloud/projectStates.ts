import type { ClipProjectSyncState } from "#contract/desktopApi.ts";
import { cloudEditFingerprint, isSameEdit } from "#contract/editFingerprint.ts";
import { projectStateOf } from "#contract/projectState.ts";
import { isGone, isPassing, toDesktopApiError } from "#core/account/index.ts";
import {
  type CloudRenderJobEntry,
  type CloudRenderRecipe,
  DesignConflict,
  type ExplicitSave,
  editFingerprintOf,
  isOlderEdit,
  ProjectConflict,
  readCloudProject,
  receiptAfterSave,
} from "#core/cloud/index.ts";
import { describeError, exponentialBackoff, type RepeatPolicy, repeat } from "#core/common/index.ts";
import type { AccountGraph } from "#core/online/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { receiptOf, withReceipt } from "#model/receipts.ts";
import { assertMayUse } from "../cloudClips.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";

const READ_DEADLINE_MS = 10_000;
/** A cloud export's edit is settled once, so a dropped connection must not decide it. */
const SETTLING: RepeatPolicy = {
  tries: (error) => (isPassing(toDesktopApiError(error)) ? 4 : 1),
  pauseMs: exponentialBackoff(1000, 4000),
};

type SaveOptions = Omit<ExplicitSave, "expectedRevision">;

/**
 * Whether the cloud holds each clip's edit, as the editor shows it. A clip's record carries a receipt (`cloudProject`)
 * of the edit that was last saved there.
 */
export class ProjectStates {
  /** Saves that run or have failed, of which the receipt says nothing. The keys name account and clip. */
  private readonly held = new Map<string, ClipProjectSyncState>();
  private readonly saves = new Map<string, Promise<ClipProjectSyncState>>();

  constructor(
    private readonly services: Pick<Services, "store" | "clips" | "account" | "remote">,
    private readonly events: PageEvents,
  ) {}

  /** Asks the cloud only about a clip that carries no receipt. */
  async read(id: string, limitMs = READ_DEADLINE_MS): Promise<ClipProjectSyncState> {
    const { clips, account } = this.services;
    const { accountId } = this;
    const clip = clips.current(id);
    const state = this.stateOf(clip);
    if (!account || !accountId) return state;
    assertMayUse(account, clip);
    const held = this.held.get(this.key(id));
    if (held && (held.state === "saving" || (state.state === "dirty" && state.revision === held.revision)))
      return held;
    this.held.delete(this.key(id));
    // A clip of another computer gets its receipt with its download.
    if (state.revision || clip.cloudSource) return state;
    try {
      return this.stateOf(await this.adoptReceipt(account, accountId, id, limitMs));
    } catch {
      if (accountId !== this.accountId) throw new Error("The signed-in account changed.");
      return state;
    }
  }

  /** A refusal by the cloud is answered as a state. Whoever asks while a save runs gets that save's answer. */
  save(id: string, options: SaveOptions): Promise<ClipProjectSyncState> {
    const { account } = this.services;
    if (!account || !this.accountId) throw new Error("Sign in before saving edited changes to the cloud.");
    const key = this.key(id);
    const save =
      this.saves.get(key) ?? this.saveOnce(account, id, options).finally(() => this.saves.delete(key));
    this.saves.set(key, save);
    return save;
  }

  /** The clip's edit or its receipt has changed: an earlier failure is no longer the news. */
  readonly changed = (id: string): void => {
    this.held.delete(this.key(id));
    this.compare(id);
  };

  /** Tells the page whether the cloud has the clip as it is now. A save that runs or has failed goes on being remembered. */
  compare(id: string): void {
    const clip = this.services.store.getClip(id);
    if (clip) this.tell(this.stateOf(clip));
  }

  /** A cloud render has saved the edit that `exported` holds. Answers that project's revision; never fails. */
  async rememberCloudProject(exported: ClipRecord, sent: CloudRenderRecipe, accountId: string) {
    const { account, clips } = this.services;
    if (!account || accountId !== this.accountId) return undefined;
    const limit = { totalTimeoutMs: READ_DEADLINE_MS };
    try {
      const project = await repeat(() => readCloudProject(account.api, exported.id, limit), SETTLING);
      const isOurs =
        project.clip_id === exported.id &&
        isSameEdit(editFingerprintOf(project), editFingerprintOf({ recipe: sent }));
      if (!isOurs || accountId !== this.accountId) return undefined;
      await clips.apply(exported.id, (latest) =>
        receiptAfterSave(latest, exported, project, accountId, sent.layout),
      );
      this.changed(exported.id);
      return project.revision;
    } catch (error) {
      // What was edited since counts as unsaved, or the older edit in the cloud might take its place.
      const edit = cloudEditFingerprint(exported);
      const asUnsaved = (latest: ClipRecord) => {
        const receipt = receiptOf(latest, accountId);
        return receipt && !isSameEdit(edit, cloudEditFingerprint(latest))
          ? withReceipt(latest, { ...receipt, localEditsPending: true })
          : undefined;
      };
      if (!isGone(error)) await clips.apply(exported.id, asUnsaved).catch(() => {});
      return undefined;
    }
  }

  /**
   * The export has ended without its video, but its edit may be the newest in the cloud. What was edited and saved there
   * since is saved once more. Never fails.
   */
  async settleEdit({ clip: exported, recipe, accountId }: CloudRenderJobEntry): Promise<void> {
    const stateNow = () => {
      const clip = this.services.store.getClip(exported.id);
      return clip && this.stateOf(clip).state;
    };
    const wasSaved = stateNow() === "synced";
    await this.rememberCloudProject(exported, recipe, accountId);
    if (wasSaved && stateNow() === "dirty") await this.save(exported.id, {}).catch(() => {});
  }

  private async saveOnce(account: AccountGraph, id: string, options: SaveOptions) {
    const { accountId } = this;
    const key = this.key(id);
    const { revision, latestRevision } = await this.read(id);
    const hold = (state: Omit<ClipProjectSyncState, "clipId">) => {
      const held = { clipId: id, revision, ...state };
      this.held.set(key, held);
      return this.tell(held);
    };
    hold({ state: "saving" });
    // The save writes the clip's receipt itself.
    const save = () => account.cloud.saveProjectEdits(id, { ...options, expectedRevision: revision });
    const withNewDesign = async (error: unknown) => {
      if (!(error instanceof DesignConflict)) throw error;
      await this.services.remote?.follow(id);
      return save();
    };
    const failure = await save()
      .catch(withNewDesign)
      .then(
        () => undefined,
        (error: unknown) => ({
          error: describeError(error),
          latestRevision: error instanceof ProjectConflict ? error.latestRevision : latestRevision,
        }),
      );
    this.held.delete(key);
    if (accountId !== this.accountId) throw new Error("The signed-in account changed while saving.");
    return failure ? hold({ state: "error", ...failure }) : this.stateOf(this.services.clips.current(id));
  }

  private async adoptReceipt(account: AccountGraph, accountId: string, id: string, totalTimeoutMs: number) {
    const project = await readCloudProject(account.api, id, { totalTimeoutMs });
    if (project.clip_id !== id || accountId !== this.accountId)
      throw new Error("The cloud returned invalid saved project details.");
    return this.services.clips.apply(id, (latest) => {
      const receipt = receiptOf(latest, accountId);
      if (receipt?.revision) return undefined;
      // The copy that it was saved in is gone, and another computer may have uploaded an older edit anew.
      if (receipt?.savedEditFingerprint) {
        const localEditsPending = receipt.localEditsPending || isOlderEdit(project, latest, accountId);
        return withReceipt(latest, { ...receipt, revision: project.revision, localEditsPending });
      }
      const savedEditFingerprint = editFingerprintOf(project);
      const localEditsPending = !isSameEdit(savedEditFingerprint, cloudEditFingerprint(latest));
      const saved = { revision: project.revision, savedEditFingerprint, localEditsPending };
      return withReceipt(latest, { accountId, ...(account.cloud.savedProjectBaseline(latest) ?? saved) });
    });
  }

  private stateOf(clip: ClipRecord): ClipProjectSyncState {
    return projectStateOf(clip, this.accountId);
  }

  private tell(payload: ClipProjectSyncState): ClipProjectSyncState {
    this.events.send({ type: "clip-project-sync", payload });
    return payload;
  }

  private get accountId(): string | null {
    return this.services.account?.session.accountId ?? null;
  }

  private key(id: string): string {
    return `${this.accountId}:${id}`;
  }
}
