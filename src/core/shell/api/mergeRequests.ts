import { ClipMergeMedia, ClipMergeService } from "#core/autoedit/index.ts";
import type { Handlers } from "./answering.ts";
import type { ClipMedia } from "./clipMedia.ts";
import { isCloudClip } from "./cloudClips.ts";
import type { PageEvents } from "./pageEvents.ts";
import type { Services } from "./services.ts";

/** Joins several clips into one. */
export function mergeRequests(
  { shell, store, vault, renderer, ffprobePath }: Services,
  events: PageEvents,
  media: ClipMedia,
): Handlers<"mergeClips"> {
  const merges = new ClipMergeService({
    store,
    clipVault: vault,
    media: new ClipMergeMedia({
      renderService: renderer,
      ffprobePath,
      platform: shell.info.platform,
    }),
    ensurePreview: (clip) => media.ensurePreview(clip),
    thumbnail: (clip) => renderer.createClipThumbnail(clip).catch(() => undefined),
    sendEvent: (event) => events.send(event),
    assertOwner(clip) {
      if (isCloudClip(clip)) throw new Error("Sign in to merge this cloud clip.");
    },
  });
  if (store.getLoadReport().interruptedRenderCount) void merges.clearInterrupted();
  return { mergeClips: (ids) => merges.merge(ids) };
}
