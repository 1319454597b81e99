import type { CloudClipView } from "#contract/account/section.ts";
import { DesktopApiError, toPostedClipView } from "#core/account/index.ts";
import type { CommandContext, Commands } from "./commands.ts";

/** The commands about the consent to upload, and about each clip in the cloud library and on the profile. */
export function cloudCommands({ graph, logger, existingClips }: CommandContext) {
  const { state, session, siteOrigin } = graph;
  const tell = (clip: CloudClipView) => ({ type: "cloud-clip", clip, account: state.section() }) as const;
  /** Without a sign-in, nobody sees or changes the cloud library of the last account. */
  const ownClips = () => {
    if (session.currentStatus !== "active") throw new DesktopApiError({ code: "not_signed_in" });
    return graph.cloud;
  };

  return {
    async "account.cloud.enable"(choices) {
      const chosen = choices.upload_existing ? await graph.cloud.withoutOthers(existingClips()) : [];
      const account = await state.enableCloudSync(choices);
      // "Off" may have been pressed meanwhile.
      if (account.cloud.sync_enabled)
        await Promise.allSettled(chosen.map(({ id }) => graph.cloud.enqueue(id)));
      return { type: "state", account };
    },
    "account.cloud.disable": async () => ({ type: "state", account: await state.disableCloudSync() }),
    "account.cloud.preferences": async (choices) => ({
      type: "state",
      account: await state.updateCloudConsent(choices),
    }),

    async "account.cloud.list"() {
      await graph.cloud.reconcile();
      return { type: "cloud-list", clips: session.currentStatus === "active" ? graph.cloud.views() : [] };
    },
    async "account.cloud.upload"({ clip_id, include_media_tracks, source, post_when_synced }) {
      const cloud = ownClips();
      if (source === "export") await cloud.findExport(clip_id);
      const wish = { includeMediaTracks: include_media_tracks, source, postWhenSynced: post_when_synced };
      const clip = await cloud.enqueue(clip_id, wish);
      logger.info("cloud_upload_enqueued", {
        clip_id,
        state: clip.state,
        journal: cloud.journal.filePath,
      });
      return tell(clip);
    },
    "account.cloud.pause": async ({ clip_id }) => ownClips().pause(clip_id).then(tell),
    "account.cloud.resume": async ({ clip_id }) => ownClips().resume(clip_id).then(tell),
    "account.cloud.retry": async ({ clip_id }) => ownClips().retry(clip_id).then(tell),
    "account.cloud.remove-from-queue": async ({ clip_id }) => ownClips().removeFromQueue(clip_id).then(tell),
    "account.cloud.delete-cloud-copy": async ({ clip_id }) => ownClips().deleteCloudCopy(clip_id).then(tell),

    async "account.profile.post"({ clip_id }) {
      const { clip, view } = await ownClips().post(clip_id);
      return { type: "posted-clip", clip: toPostedClipView(clip, siteOrigin), cloud: view };
    },
    "account.profile.call-off": async ({ clip_id }) => ownClips().callOffPost(clip_id).then(tell),
    "account.profile.unpost": async ({ clip_id }) => ({
      type: "unposted-clip",
      clip_id,
      cloud: await ownClips().unpost(clip_id),
    }),
  } satisfies Partial<Commands>;
}
