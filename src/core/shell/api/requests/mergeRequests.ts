import { withTimeLimit } from "#core/common/index.ts";
import { ClipMergeMedia, ClipMergeService } from "#core/merge/index.ts";
import type { Handlers } from "../answering.ts";
import type { ClipMedia } from "../clipMedia.ts";
import { assertMayUse } from "../cloudClips.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";

/** How long a finished merge waits for its still, which may stand in line behind long exports. */
const STILL_PATIENCE_MS = 5000;

/** Joins several clips into one. */
export function mergeRequests(
  { shell, store, vault, renderer, account }: Services,
  events: PageEvents,
  media: ClipMedia,
): Handlers<"mergeClips"> {
  const merges = new ClipMergeService({
    store,
    clipVault: vault,
    media: new ClipMergeMedia(renderer, shell.info.platform),
    ensurePreview: (clip) => media.ensurePreview(clip),
    thumbnail: (clip) =>
      withTimeLimit(renderer.createClipThumbnail(clip), STILL_PATIENCE_MS, "No still in time."),
    sendEvent: (event) => events.send(event),
    assertOwner: (clip) => assertMayUse(account, clip, "merge"),
  });
  if (store.getLoadReport().interruptedRenderCount) void merges.clearInterrupted();
  return { mergeClips: (ids) => merges.merge(ids) };
}
