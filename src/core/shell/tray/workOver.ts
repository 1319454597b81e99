import { setTimeout as pause } from "node:timers/promises";
import type { CaptureController } from "#core/capture/index.ts";
import type { ClipStore } from "#core/library/index.ts";
import type { ClipRecord } from "#model/clip.ts";

const LOOK_EVERY_MS = 1000;

/** Resolves when no session runs, and no trade is on its way through its folder and its export, nor any merge. */
export async function workOver(
  controller: Pick<CaptureController, "isSessionOver" | "getStatus">,
  store: Pick<ClipStore, "getClips">,
): Promise<void> {
  const isAtWork = () =>
    !controller.isSessionOver ||
    Boolean(controller.getStatus().awaitedClipIds?.length) ||
    store.getClips(isOnItsWay).length > 0;
  while (isAtWork()) await pause(LOOK_EVERY_MS);
}

/** One that found no room on the disk may wait for long. */
const isOnItsWay = ({ status, awaitsExport }: ClipRecord): boolean =>
  status === "rendering" || (awaitsExport === true && status !== "failed");
