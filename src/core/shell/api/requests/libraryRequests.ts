import type { DesktopNotice } from "#contract/desktopApi.ts";
import { SITE_HOST } from "#core/account/index.ts";
import type { CloudRenderService } from "#core/cloud/index.ts";
import { describeError } from "#core/common/index.ts";
import { revealTargetFor } from "#core/library/index.ts";
import type { Handlers } from "../answering.ts";
import type { ClipWork } from "../clipWork.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";

/** Clips and layouts as the user keeps them: show, delete, save. */
export function libraryRequests(
  { shell, store, vault, reconciler, layouts, remote, account, controller }: Services,
  events: PageEvents,
  work: ClipWork,
  renders?: CloudRenderService,
): Handlers<"revealClip" | "deleteClip" | "listLayouts" | "saveLayout" | "deleteLayout"> {
  return {
    async revealClip(id) {
      const clip = store.getClip(id);
      const target = clip && revealTargetFor(clip);
      if (!target) return false;
      if (target.kind === "file") {
        shell.revealInFolder(target.path);
        return true;
      }
      return shell.openPath(target.path).then(
        () => true,
        () => false,
      );
    },

    deleteClip: (id) => reconciler.whileDeleting(id, () => deleteClip(id)),

    listLayouts: () => layouts.getLayouts(),
    saveLayout: (layout) => layouts.saveLayout(layout),
    deleteLayout: (id) => layouts.deleteLayout(id),
  };

  async function deleteClip(id: string): Promise<boolean> {
    const clip = store.getClip(id);
    if (!clip) return false;
    // On a full disk the library may be writable only once the folder has made room.
    const written = await store.removeClip(id).catch(() => false);
    work.stop(id);
    const cloud = await account?.lastCloud();
    // A file that is open would go on being sent, and be posted.
    cloud?.forget(clip).catch(() => {});
    void controller.releaseDeletedClips();
    await renders?.abandon(id).catch(() => {});
    const { directory, error } = await (clip.cloudSource && remote
      ? remote.removeCache(clip)
      : vault.remove(id));
    if (error)
      events.notify({
        level: "warning",
        title: "The clip was removed, but its folder was not",
        message: `Velmora could not delete ${directory}: ${error}`,
      });
    if (!written)
      await store.flush().catch((error) =>
        events.notify({
          level: "warning",
          title: "The clip was deleted, but the library could not be saved",
          message: `${describeError(error)} On a full disk, emptying the trash makes room.`,
        }),
      );
    const posted = cloud?.view(id).posted;
    if (cloud?.isInCloud(id) || posted || clip.cloudSource)
      events.notify(cloudCopyStays(clip.symbol, posted));
    return true;
  }
}

/** Whoever deletes a clip must not believe that it has left the cloud, or the public eye. */
const cloudCopyStays = (symbol: string, posted = false): DesktopNotice => ({
  level: posted ? "warning" : "info",
  title: posted ? "Deleted here, but still posted" : "Deleted from this computer only",
  message: posted
    ? `${symbol} stays in your cloud library and on your public page. Open Profile to take it down.`
    : `${symbol} stays in your cloud library. You can delete it there from your dashboard at ${SITE_HOST}.`,
  topic: posted ? undefined : "cloud-copy-stays",
});
