import { isOutdated } from "#model/exporting/exportFreshness.ts";
import {
  isOlderPosted,
  isOlderToBePosted,
  type UploadButtonModel,
  uploadButtonModel,
} from "../../../logic/posting.ts";
import { openSettingsTab } from "../../../settings/settingsTabs.ts";
import { activeAccountId, isSignedIn, useAccountStore, useVelmoraStore } from "../../../store/index.ts";
import { useClip } from "../context.ts";
import type { Editor } from "../editor.ts";

/** What the controls that export, upload and post the clip have in common. */

export function useUploadButton(): UploadButtonModel {
  const { id } = useClip();
  const section = useAccountStore((state) => state.section);
  const cloudClip = useAccountStore((state) => state.cloudClips[id]);
  return uploadButtonModel(section?.cloud, cloudClip, isSignedIn(section));
}

/** Whether the public page shows an earlier version of the clip, or will once the post is made that waits. */
export function useOlderPosts(isPublic?: boolean): { isPublicOlder: boolean; isWaitingOlder: boolean } {
  const clip = useClip();
  const view = useAccountStore((state) => state.cloudClips[clip.id]);
  const accountId = useAccountStore((state) => activeAccountId(state.section));
  const layouts = useVelmoraStore((state) => state.boot?.layouts) ?? [];
  return {
    isPublicOlder: isOlderPosted(
      clip,
      view,
      (video) => isOutdated(video, clip, layouts),
      accountId,
      isPublic,
    ),
    isWaitingOlder: isOlderToBePosted(clip, view, layouts),
  };
}

/**
 * Opens what has to be done before a clip can leave this computer: the consent to cloud sync, after which `goOn` is called
 * or the upload is offered, or the sign-in.
 */
export function askForAccess({ document }: Editor, action: string, goOn?: () => void): void {
  if (action === "consent") useAccountStore.getState().openCloudConsent({ clipId: document.clip.id, goOn });
  if (action !== "sign-in") return;
  openSettingsTab("account");
  useVelmoraStore.getState().setView("settings");
  // The sign-in screen opens first. The settings show once somebody has signed in.
  useAccountStore.getState().exitLocalOnly();
}
