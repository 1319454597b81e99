import { revealTargetFor } from "#core/library/index.ts";
import type { Handlers } from "./answering.ts";
import type { PageEvents } from "./pageEvents.ts";
import type { Services } from "./services.ts";

/** Clips and layouts as the user keeps them: show, delete, save. */
export function libraryRequests(
  { shell, store, vault, layouts }: Services,
  events: PageEvents,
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

    async deleteClip(id) {
      if (!store.getClip(id)) return false;
      // On a full disk the library can be written only once the folder has made room.
      const written = await store.removeClip(id).catch(() => false);
      const { directory, error } = await vault.remove(id);
      if (error)
        events.notify({
          level: "warning",
          title: "The clip was removed, but its folder was not",
          message: `Velmora could not delete ${directory}: ${error}`,
        });
      if (!written) await store.flush();
      return true;
    },

    listLayouts: () => layouts.getLayouts(),
    saveLayout: (layout) => layouts.saveLayout(layout),
    deleteLayout: (id) => layouts.deleteLayout(id),
  };
}
