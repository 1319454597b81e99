import { ClipMergeMedia, ClipMergeService } from "#core/merge/index.ts";
import { stillInTime } from "#core/render/index.ts";
import { footageBytes } from "../../roomForWork.ts";
import type { Handlers } from "../answering.ts";
import type { ClipMedia } from "../clipMedia.ts";
import type { LatestEdits } from "../cloud/latestEdits.ts";
import { assertMayUse } from "../cloudClips.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";

/** Joins several clips into one. */
export function mergeRequests(
  { shell, store, vault, layouts, renderer, room, account }: Services,
  events: PageEvents,
  media: ClipMedia,
  latest: LatestEdits,
): Handlers<"mergeClips"> {
  const merges = new ClipMergeService({
    store,
    clipVault: vault,
    media: new ClipMergeMedia(renderer, shell.info.platform),
    ensureFootage: (clip) => media.ensureFootage(clip),
    async inRoom(clips, ...merge) {
      const sizes = await Promise.all(clips.map(footageBytes));
      return room.forVideo(
        sizes.reduce((sum, size) => sum + size, 0),
        ...merge,
      );
    },
    thumbnail: (clip) => stillInTime(renderer.createClipThumbnail(clip)),
    getLayout: (id) => layouts.getLayout(id),
    signalOf: (clipId) => media.work.signalOf(clipId),
    sendEvent: (event) => events.send(event),
    assertOwner: (clip) => assertMayUse(account, clip, "merge"),
  });
  void store.whole.then(async () => {
    if (store.getLoadReport().interruptedRenderCount) await merges.clearInterrupted();
  });
  return {
    async mergeClips(ids) {
      await latest.bring(ids);
      return merges.merge(ids);
    },
  };
}
