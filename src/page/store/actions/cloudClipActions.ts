import { type ClipRecord, type ListedClip, listedClip, remoteClipNeedsDownload } from "#model/clip.ts";
import { clipOwner, signedInAccountId } from "../clipOwner.ts";
import { desktop } from "../desktop.ts";
import { DOWNLOAD_FAILED } from "../remoteDownload.ts";
import type { ActionGroup, AppFields } from "../state.ts";
import { errorMessage, withBoot, withClip } from "../stateHelpers.ts";
import { pushToast } from "../toasts.ts";

type CloudSource = NonNullable<ClipRecord["cloudSource"]>;

const NOT_READY = "The full recording is not ready yet. Retry the download to open the editor.";

/** Fetches what a clip still has in the cloud: its recording, or newer edits saved on another device. */
export const cloudClipActions: ActionGroup<"ensureCloudClipSource" | "bringLatestEdit"> = (set, get) => {
  /** Work in flight by owner and clip: a second request joins the first. */
  const downloads = new Map<string, Promise<void>>();

  /** Writes the answered record where the state still holds a clip that it may replace. */
  const write = (clip: ClipRecord, replaces: (old: ListedClip) => boolean) =>
    set((state) =>
      state.deletedClipIds.includes(clip.id)
        ? {}
        : changeWhere(state, replaces, { listed: () => listedClip(clip), open: () => clip }),
    );

  const noteDownload = (same: (old: ListedClip) => boolean, progress: Partial<CloudSource>) => {
    const noted = <Clip extends ListedClip>(clip: Clip): Clip => ({
      ...clip,
      cloudSource: { ...clip.cloudSource!, ...progress },
    });
    set((state) => changeWhere(state, same, { listed: noted, open: noted }));
  };

  async function downloadRecording(clip: ListedClip, owner: string): Promise<void> {
    const same = (other: ListedClip) => other.id === clip.id && other.cloudSource?.accountId === owner;
    noteDownload(same, { downloadState: "downloading", error: undefined });
    try {
      const answer = await desktop().ensureCloudClipSource(clip.id);
      if (!same(answer) || remoteClipNeedsDownload(answer)) throw new Error(NOT_READY);
      write(answer, same);
    } catch (error) {
      // Pushed updates may have brought the recording meanwhile.
      if (!remoteClipNeedsDownload(get().boot?.clips.find(same) ?? clip)) return;
      noteDownload(same, { downloadState: "failed", error: errorMessage(error, DOWNLOAD_FAILED) });
    }
  }

  async function refreshSavedEdits(clip: ListedClip, owner: string): Promise<void> {
    // Where its folder is away, the clip has become one that is downloaded.
    const same = (other: ListedClip) => other.id === clip.id && (clipOwner(other) ?? owner) === owner;
    const editorShowsIt = () => {
      const { editorClip } = get();
      return editorClip !== undefined && same(editorClip);
    };
    set({ cloudProjectLoadingId: clip.id });
    try {
      const answer = await desktop().ensureCloudClipSource(clip.id);
      if (!same(answer)) throw new Error("The cloud returned a different saved clip.");
      if (signedInAccountId() === owner) write(answer, same);
    } catch (error) {
      if (signedInAccountId() === owner && editorShowsIt()) {
        const message = errorMessage(error, "Your local recording and edits are still available.");
        set((state) => ({
          toasts: pushToast(state, "warning", "Could not check the latest saved version", message),
        }));
      }
    } finally {
      if (get().cloudProjectLoadingId === clip.id && (!get().editorClip || editorShowsIt())) {
        set({ cloudProjectLoadingId: undefined });
      }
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

      const key = `${owner}:${clipId}`;
      const running = downloads.get(key);
      const ownerIsSignedIn = signedInAccountId() === owner;
      if (running) {
        if (!clip.cloudSource && ownerIsSignedIn) set({ cloudProjectLoadingId: clipId });
        return running;
      }
      if (!clip.cloudSource && !ownerIsSignedIn) return;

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
