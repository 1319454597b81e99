import type { DesktopNotice } from "#contract/desktopApi.ts";
import { DELETION_TOPIC } from "#contract/removedClips.ts";
import { SITE_HOST } from "#core/account/index.ts";
import type { CloudRenderService } from "#core/cloud/index.ts";
import { describeError } from "#core/common/index.ts";
import { revealTargetFor } from "#core/library/index.ts";
import { removeUnfinished } from "#core/render/index.ts";
import { tickerOf } from "#model/trades.ts";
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
    // All work on the clip was stopped, but its folder may leave before that has cleared up.
    for (const folder of [vault.directoryFor(id), vault.exportsDirectoryFor(clip)])
      await removeUnfinished(folder, { ofThisRun: true });
    const isDownload = clip.cloudSource !== undefined;
    const { directory, error, inTrash } =
      isDownload && remote ? { ...(await remote.removeCache(clip)), inTrash: false } : await vault.remove(id);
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
    const inCloud = isDownload || cloud?.isInCloud(id);
    const { posted, to_be_taken_down: leavesByItself } = cloud?.view(id) ?? {};
    const notice = deletionNotice(tickerOf(clip), { inTrash, inCloud, posted: posted && !leavesByItself });
    if (notice) events.notify(notice);
    return true;
  }
}

/**
 * One press deletes a clip: whoever meant another learns the way back. And nobody may believe that it has left the
 * cloud, or the public eye.
 */
function deletionNotice(
  name: string,
  { inTrash, inCloud, posted }: { inTrash?: boolean; inCloud?: boolean; posted?: boolean },
): DesktopNotice | undefined {
  const wayBack = inTrash ? " Put its folder back from this computer's trash, and the clip returns." : "";
  if (posted)
    return {
      level: "warning",
      title: "Deleted here, but still posted",
      message: `${name} stays on your public page and in your cloud library. Open Profile to take it down.${wayBack}`,
    };
  if (inCloud)
    return {
      level: "info",
      title: "Deleted from this computer only",
      message: `${name} stays in your cloud library. You can delete it there from your dashboard at ${SITE_HOST}.${wayBack}`,
      topic: DELETION_TOPIC,
    };
  if (!wayBack) return undefined;
  return {
    level: "info",
    title: "Moved to the trash",
    message: `${name} was deleted.${wayBack}`,
    topic: DELETION_TOPIC,
  };
}
