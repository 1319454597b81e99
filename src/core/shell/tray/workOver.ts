import { setTimeout as pause } from "node:timers/promises";
import type { CaptureController } from "#core/capture/index.ts";
import type { ClipStore } from "#core/library/index.ts";
import type { ListedClip } from "#model/clip.ts";

const LOOK_EVERY_MS = 1000;

/** Resolves when no session runs, no trade is still to be saved or exported, and no clips are being merged. */
export async function workOver(
  controller: Pick<CaptureController, "isSessionOver" | "getStatus">,
  store: Pick<ClipStore, "listClips">,
): Promise<void> {
  const isAtWork = () =>
    !controller.isSessionOver ||
    Boolean(controller.getStatus().awaitedClipIds?.length) ||
    store.listClips(isOnItsWay).length > 0;
  while (isAtWork()) await pause(LOOK_EVERY_MS);
}

/** A clip whose automatic export has failed for lack of room on the disk may wait for long, and does not count. */
const isOnItsWay = ({ status, awaitsExport }: ListedClip): boolean =>
  status === "rendering" || (awaitsExport === true && status !== "failed");
