import type { CloudClipView } from "#contract/account/section.ts";
import { toPostedClipView } from "#core/account/index.ts";
import type { CommandContext, Commands } from "./commands.ts";

/** The commands about the consent to upload, and about each clip in the cloud library and on the profile. */
export function cloudCommands({ graph, logger, existingClips }: CommandContext) {
  const { state, siteOrigin } = graph;
  const tell = (clip: CloudClipView) => ({ type: "cloud-clip", clip, account: state.section() }) as const;

  return {
    async "account.cloud.enable"(choices) {
      const account = await state.enableCloudSync(choices);
      // "Off" may have been pressed meanwhile.
      if (choices.upload_existing && account.cloud.sync_enabled)
        await Promise.allSettled(existingClips().map(({ id }) => graph.cloud.enqueue(id)));
      return { type: "state", account };
    },
    "account.cloud.disable": async () => ({ type: "state", account: await state.disableCloudSync() }),
    "account.cloud.preferences": async (choices) => ({
      type: "state",
      account: await state.updateCloudConsent(choices),
    }),

    async "account.cloud.list"() {
      await graph.cloud.reconcile();
      return { type: "cloud-list", clips: graph.cloud.views() };
    },
    async "account.cloud.upload"({ clip_id, include_media_tracks, source, post_when_synced }) {
      if (source === "export") await graph.cloud.findExport(clip_id);
      const wish = { includeMediaTracks: include_media_tracks, source, postWhenSynced: post_when_synced };
      const clip = await graph.cloud.enqueue(clip_id, wish);
      logger.info("cloud_upload_enqueued", {
        clip_id,
        state: clip.state,
        journal: graph.cloud.journal.filePath,
      });
      return tell(clip);
    },
    "account.cloud.pause": ({ clip_id }) => graph.cloud.pause(clip_id).then(tell),
    "account.cloud.resume": ({ clip_id }) => graph.cloud.resume(clip_id).then(tell),
    "account.cloud.retry": ({ clip_id }) => graph.cloud.retry(clip_id).then(tell),
    "account.cloud.remove-from-queue": ({ clip_id }) => graph.cloud.removeFromQueue(clip_id).then(tell),
    "account.cloud.delete-cloud-copy": ({ clip_id }) => graph.cloud.deleteCloudCopy(clip_id).then(tell),

    async "account.profile.post"({ clip_id }) {
      const { clip, view } = await graph.cloud.post(clip_id);
      return { type: "posted-clip", clip: toPostedClipView(clip, siteOrigin), cloud: view };
    },
    "account.profile.call-off": ({ clip_id }) => graph.cloud.callOffPost(clip_id).then(tell),
    "account.profile.unpost": async ({ clip_id }) => ({
      type: "unposted-clip",
      clip_id,
      cloud: await graph.cloud.unpost(clip_id),
    }),
  } satisfies Partial<Commands>;
}
