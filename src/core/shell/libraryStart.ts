import type { DesktopNotice } from "#contract/desktopApi.ts";
import type { CaptureController } from "#core/capture/index.ts";
import { describeError, SerialQueue } from "#core/common/index.ts";
import {
  backfillThumbnails,
  type ClipChanges,
  type ClipReconciler,
  ClipStore,
  type ClipStoreLoadReport,
  defaultLayoutPath,
  defaultStatePath,
  followExports,
  followFoundFolders,
  LayoutStore,
  type StrangeFolders,
} from "#core/library/index.ts";
import type { RenderService } from "#core/render/index.ts";
import type { Shell } from "#desktop/shell.ts";
import type { ClipRecord } from "#model/clip.ts";

/** What start-up does with the library, and what it says in the log about it. None of it stops the start. */

/** `notice` is known once all clips are read. */
export async function openLibrary(
  shell: Shell,
): Promise<{ store: ClipStore; notice: Promise<DesktopNotice | undefined> }> {
  const store = new ClipStore(defaultStatePath(shell.folder("userData")));
  const report = await store.load();
  const moved = report.clipIdMigration;
  if (moved)
    console.info(
      `[clips] Migrated ${moved.migrated} clip(s) onto UUID ids (${moved.superseded} superseded, ${moved.directoriesRenamed} folder(s) moved).`,
    );
  return { store, notice: store.whole.then(() => libraryNotice(store.getLoadReport())) };
}

function libraryNotice(report: ClipStoreLoadReport): DesktopNotice | undefined {
  const notice = faultNotice("There is a problem with your library", report);
  if (notice && report.status === "recovered")
    notice.message += " Your settings, the camera among them, are back at their defaults.";
  return notice;
}

export async function openLayouts(shell: Shell): Promise<{ layouts: LayoutStore; notice?: DesktopNotice }> {
  const layouts = new LayoutStore(defaultLayoutPath(shell.folder("userData")));
  const report = await layouts.load();
  const { status, error, quarantinePath } = report;
  if (error)
    console.warn(`[layouts] ${status}: ${error}${quarantinePath ? ` (preserved at ${quarantinePath})` : ""}`);
  return { layouts, notice: faultNotice("There is a problem with your layouts", report) };
}

/** A library that starts empty, or with something missing, must say why. */
function faultNotice(
  title: string,
  { status, error }: { status: string; error?: string },
): DesktopNotice | undefined {
  return error ? { level: status === "recovered" ? "error" : "warning", title, message: error } : undefined;
}

const MOST_NAMED = 10;

/** Answers a notice that names the folders which are no clips of the library. */
export async function reconcile(
  store: ClipStore,
  clipsRoot: string,
  reconciler: ClipReconciler,
  libraryTime: number,
): Promise<DesktopNotice | undefined> {
  try {
    const strange = await followFoundFolders(store, clipsRoot, { isStart: true, libraryTime });
    const { removedIds } = await reconciler.run();
    if (removedIds.length > 0)
      console.warn(`[clips] Dropped ${removedIds.length} clip(s) whose media is no longer on disk.`);
    return strangeFoldersNotice(strange);
  } catch (error) {
    console.warn("[clips] Could not reconcile the library with the Clips folder:", describeError(error));
    return undefined;
  }
}

function strangeFoldersNotice({ unreadable, copies }: StrangeFolders): DesktopNotice | undefined {
  const named = (names: readonly string[]) => {
    const more = names.length - MOST_NAMED;
    const quoted = names.slice(0, MOST_NAMED).map((name) => `"${name}"`);
    return `${quoted.join(", ")}${more > 0 ? ` and ${more} more` : ""}`;
  };
  const sentences = [
    unreadable.length > 0 && `Velmora cannot read which clip lies in ${named(unreadable)}.`,
    copies.length > 0 && `Another version of a clip that you have lies in ${named(copies)}.`,
  ].filter((sentence) => typeof sentence === "string");
  if (sentences.length === 0) return undefined;
  return {
    level: "warning",
    title: "Not every folder in Clips is in your library",
    message: `${sentences.join(" ")} All files were left as they are.`,
  };
}

/**
 * Answers how to look for exported files, which are moved and deleted by hand. That never fails. The looks take turns, or
 * each would make the same stills.
 */
export function exportSearch(
  store: Pick<ClipStore, "listClips" | "getClip">,
  clips: Pick<ClipChanges, "apply">,
  renderer: Pick<RenderService, "createClipThumbnail">,
): () => Promise<void> {
  const looks = new SerialQueue();
  const stillOf = (clip: ClipRecord) => renderer.createClipThumbnail(clip).catch(() => undefined);
  const look = () => followExports(store, { stillOf, apply: clips.apply.bind(clips) });
  return () =>
    looks
      .run(look)
      .catch((error) => console.warn("[clips] Could not look for the exported files:", describeError(error)));
}

/** Brings back what an interrupted run recorded. That can take minutes, and the window does not wait for it. */
export async function recoverRecordings(
  controller: CaptureController,
  store: ClipStore,
  clips: ClipChanges,
  renderer: RenderService,
  reconciler: ClipReconciler,
): Promise<void> {
  // The library could not be read, so nobody knows which recordings it holds already. They wait for the next start.
  if (store.isUnread) return;
  try {
    const recovered = await controller.recoverOrphanedCaptures();
    reconciler.recoveryFinished();
    if (recovered > 0)
      console.warn(
        `[capture] Recovered ${recovered} intact recording(s) that an older shutdown left out of the library.`,
      );
  } catch (error) {
    console.warn("[capture] Could not scan interrupted recordings:", describeError(error));
  }
  const { generated, failed } = await backfillThumbnails(store, clips, renderer);
  if (generated > 0)
    console.warn(`[clips] Generated ${generated} thumbnail(s) for recordings that had none.`);
  if (failed > 0)
    console.warn(
      `[clips] Could not generate ${failed} thumbnail(s); Velmora tries again at the next launch.`,
    );
}

/** Deletes the stills of deleted clips and of earlier exports. To be called once every clip has its own. */
export async function removeOldStills(store: ClipStore, renderer: RenderService): Promise<void> {
  if (store.isUnread) return;
  await renderer
    .removeSpareStills(store.listClips().map(({ thumbnailPath }) => thumbnailPath))
    .catch((error) => console.warn("[clips] Could not delete old thumbnails:", describeError(error)));
}
