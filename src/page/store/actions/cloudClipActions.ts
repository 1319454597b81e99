import { type ClipRecord, type ListedClip, listedClip, remoteClipNeedsDownload } from "#model/clip.ts";
import { clipOwner, signedInAccountId } from "../clipOwner.ts";
import { desktop } from "../desktop.ts";
import { DOWNLOAD_FAILED } from "../remoteDownload.ts";
import type { ActionGroup, AppFields } from "../state.ts";
import { errorMessage, withBoot, withClip } from "../stateHelpers.ts";
import { toast } from "../toasts.ts";

type CloudSource = NonNullable<ClipRecord["cloudSource"]>;

const NOT_READY = "The full recording is not ready yet. Retry the download to open the editor.";

/** Fetches what a clip still has in the cloud: its recording, or newer edits saved on another device. */
export const cloudClipActions: ActionGroup<"ensureCloudClipSource" | "bringLatestEdit"> = (set, get) => {
  /** Work in flight by owner and clip: a second request joins the first. */
  const downloads = new Map<string, Promise<void>>();

  async function downloadRecording(clip: ListedClip, owner: string): Promise<void> {
    const same = (other: ListedClip) => other.id === clip.id && other.cloudSource?.accountId === owner;
    const note = (progress: Partial<CloudSource>) => {
      const noted = <Clip extends ListedClip>(old: Clip): Clip => ({
        ...old,
        cloudSource: { ...old.cloudSource!, ...progress },
      });
      set((state) => changeWhere(state, same, { listed: noted, open: noted }));
    };
    note({ downloadState: "downloading", error: undefined });
    try {
      const answer = await desktop().ensureCloudClipSource(clip.id);
      if (!same(answer) || remoteClipNeedsDownload(answer)) throw new Error(NOT_READY);
      set((state) => changeWhere(state, same, { listed: () => listedClip(answer), open: () => answer }));
    } catch (error) {
      // Pushed updates may have brought the recording meanwhile.
      if (!remoteClipNeedsDownload(get().boot?.clips.find(same) ?? clip)) return;
      note({ downloadState: "failed", error: errorMessage(error, DOWNLOAD_FAILED) });
    }
  }

  async function refreshSavedEdits({ id }: ListedClip, owner: string): Promise<void> {
    try {
      const answer = await desktop().ensureCloudClipSource(id);
      if (signedInAccountId() === owner) set((state) => withClip(state, answer));
    } catch (error) {
      if (signedInAccountId() === owner && get().editorClip?.id === id) {
        const message = errorMessage(error, "Your local recording and edits are still available.");
        set(toast("warning", "Could not check the latest saved version", message));
      }
    } finally {
      if (get().cloudProjectLoadingId === id) set({ cloudProjectLoadingId: undefined });
    }
  }

  return {
    async bringLatestEdit(clipId) {
      const clip = await desktop().ensureCloudClipSource(clipId, { beforeSharing: true });
      set((state) => withClip(state, clip));
    },

    async ensureCloudClipSource(clipId) {
      const { boot, editorClip } = get();
      const clip =
        boot?.clips.find(({ id }) => id === clipId) ?? (editorClip?.id === clipId ? editorClip : undefined);
      const owner = clip && clipOwner(clip);
      if (!owner) return;

      if (!clip.cloudSource) set({ cloudProjectLoadingId: clipId });
      const key = `${owner}:${clipId}`;
      const running = downloads.get(key);
      if (running) return running;

      const bring = clip.cloudSource ? downloadRecording : refreshSavedEdits;
      const work = bring(clip, owner);
      downloads.set(key, work);
      try {
        await work;
      } finally {
        downloads.delete(key);
      }
    },
  };
};

/** Changes the clips that are meant, in the library and in the editor. */
function changeWhere(
  state: AppFields,
  isMeant: (clip: ListedClip) => boolean,
  change: { listed(clip: ListedClip): ListedClip; open(clip: ClipRecord): ClipRecord },
): Pick<AppFields, "boot" | "editorClip"> {
  const clips = state.boot?.clips.map((clip) => (isMeant(clip) ? change.listed(clip) : clip));
  return {
    ...(clips && withBoot(state, { clips })),
    ...(state.editorClip && isMeant(state.editorClip) && { editorClip: change.open(state.editorClip) }),
  };
}
