import { existsSync } from "node:fs";
import { dirname } from "node:path";
import { type CloudRenderService, noteRedesign } from "#core/cloud/index.ts";
import { revealTargetFor } from "#core/library/index.ts";
import { removeStill, removeUnfinished } from "#core/render/index.ts";
import { clipName } from "#model/trades.ts";
import type { Handlers } from "../answering.ts";
import type { ClipWork } from "../clipWork.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";
import { cloudCopyNotice, findCloudCopy } from "./cloudCopy.ts";

/** Clips and layouts as the user keeps them: show, delete, save. */
export function libraryRequests(
  { shell, store, clips, vault, layouts, remote, account, controller }: Services,
  events: PageEvents,
  work: ClipWork,
  renders?: CloudRenderService,
): Handlers<"revealClip" | "deleteClip" | "listLayouts" | "saveLayout" | "deleteLayout"> {
  return {
    async revealClip(id) {
      const clip = store.getClip(id);
      const target = clip && revealTargetFor(clip);
      const present = target && [target, dirname(target)].find((path) => existsSync(path));
      if (present) shell.revealInFolder(present);
      return present !== undefined;
    },

    async deleteClip(id) {
      const clip = store.getClip(id);
      if (!clip) return false;
      const cloud = account?.cloud;
      const copy = account && findCloudCopy(account, id);
      const removed = store.removeClip(id).catch(() => false);
      work.stop(id);
      // At once: after a quit, too, no upload goes on, and no clip is posted.
      cloud?.removeFromQueue(id, clip).catch(() => {});
      const abandoned = renders?.abandon(id).catch(() => {});
      // On a full disk the library may be writable only once the folder has made room.
      const written = await removed;
      void controller.releaseDeletedClips();
      await Promise.all([cloud?.journal.load(), abandoned]);
      // The work that was stopped may not have removed its unfinished files yet.
      for (const folder of [vault.directoryFor(id), vault.exportsDirectoryFor(clip)])
        await removeUnfinished(folder, { ofThisRun: true });
      await removeStill(clip.thumbnailPath).catch(() => {});
      const { directory, error, leftTo } =
        clip.cloudSource && remote
          ? await remote.removeCache(clip, (folder) => vault.removeDownload(clip, folder))
          : await vault.remove(id, { hadFolder: clip.vault !== undefined });
      if (error)
        events.notify({
          level: "warning",
          title: "The clip was removed, but its folder was not",
          message: `Velmora could not delete ${directory}: ${error}`,
        });
      if (leftTo === "trash")
        events.notify({
          level: "info",
          title: "Moved to the trash",
          message: `${clipName(clip)} returns at the next start if you put its folder back. Emptying the trash frees the space.`,
        });
      if (leftTo === "nowhere")
        events.notify({
          level: "info",
          title: "Deleted for good",
          message: `${clipName(clip)} was on a drive without a trash, so its recording is gone.`,
        });
      const notice = account && cloudCopyNotice(account, clip, await copy, leftTo);
      if (notice) events.notify(notice);
      if (!written)
        await store.flush().catch((error) => {
          // The clip is gone all the same, and its card would lead nowhere.
          events.send({ type: "clips-removed", payload: { ids: [id] } });
          throw error;
        });
      return true;
    },

    listLayouts: () => layouts.getLayouts(),
    async saveLayout(layout) {
      const saved = await layouts.saveLayout(layout);
      void noteRedesign({ store, clips }, layout.id, account?.state.ownerOfClips ?? null)
        .then(() => remote?.sendNews())
        .catch(() => {});
      return saved;
    },
    deleteLayout: (id) => layouts.deleteLayout(id),
  };
}
