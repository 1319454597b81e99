import { type AccountActions, isSignedIn, outcomeOf, refusalOf, withCloudClip } from "./state.ts";

/** The version of the consent dialog's wording. It is recorded with every consent. */
const COPY_VERSION = 6;

export const cloudActions: AccountActions<
  | "searchTickers"
  | "refreshCloudList"
  | "openCloudConsent"
  | "closeCloudConsent"
  | "enableCloudSync"
  | "updateCloudPreferences"
  | "clearConsentOutcome"
  | "openUploadPrompt"
  | "closeUploadPrompt"
  | "uploadClip"
  | "deleteCloudCopy"
> = (set, get) => ({
  async searchTickers(query) {
    const bridge = window.velmoraAccount;
    if (!bridge || !isSignedIn(get().section)) throw new Error("Sign in to search the ticker catalogue.");
    const result = await bridge.command({ type: "tickers.search", ...query }).catch(() => null);
    if (result?.type === "tickers") return result.results.tickers;
    throw new Error(
      refusalOf(result, "Velmora could not search the ticker catalogue.") ??
        "Velmora received an answer it did not expect.",
    );
  },

  async refreshCloudList() {
    const { epoch, send } = get();
    const result = await send({ type: "account.cloud.list" });
    if (result?.type !== "cloud-list" || epoch !== get().epoch) return;
    set({ cloudClips: Object.fromEntries(result.clips.map((view) => [view.clip_id, view])) });
  },

  openCloudConsent: (prompt = {}) => set({ consentPrompt: prompt, consentOutcome: null }),
  closeCloudConsent: () => set({ consentPrompt: null, consentDeclined: true }),
  clearConsentOutcome: () => set({ consentOutcome: null }),

  async enableCloudSync({ mediaTracks, autoUpload, uploadExisting }) {
    if (get().consentSubmitting) return outcomeOf("Velmora is already turning cloud sync on.");
    const prompt = get().consentPrompt;
    set({ consentSubmitting: true });
    const result = await get().send({
      type: "account.cloud.enable",
      copy_version: COPY_VERSION,
      media_tracks_enabled: mediaTracks,
      auto_upload: autoUpload,
      upload_existing: uploadExisting,
    });
    set({ consentSubmitting: false, consentPrompt: null });
    const message = refusalOf(result, "Velmora could not turn on cloud sync.");
    if (message !== undefined) set({ consentOutcome: { clipId: prompt?.clipId, message } });
    else if (get().section?.cloud.sync_enabled) {
      if (prompt?.goOn) prompt.goOn();
      else if (prompt?.clipId) get().openUploadPrompt(prompt.clipId);
    }
    return outcomeOf(message);
  },

  async updateCloudPreferences(patch) {
    await get().send({ type: "account.cloud.preferences", ...patch });
  },

  openUploadPrompt: (clipId) => set({ uploadPrompt: { clipId } }),
  closeUploadPrompt: () => set({ uploadPrompt: null }),

  async uploadClip(clipId, source, postWhenSynced) {
    const { section, send } = get();
    const result = await send({
      type: "account.cloud.upload",
      clip_id: clipId,
      include_media_tracks: section?.cloud.consent?.media_tracks_enabled ?? false,
      ...(source && { source }),
      ...(postWhenSynced && { post_when_synced: true }),
    });
    if (result?.type === "cloud-clip") set(withCloudClip(get(), result.clip));
    return outcomeOf(refusalOf(result, "Velmora could not start the upload."));
  },

  async deleteCloudCopy(clip_id) {
    await get().send({ type: "account.cloud.delete-cloud-copy", clip_id });
  },
});
