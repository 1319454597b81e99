import { create } from "zustand";
import type { AccountErrorRecord, AccountSection } from "#contract/account/section.ts";
import type { AccountBootstrapSection } from "#contract/desktopApi.ts";
import { readFlag, setFlag } from "../../logic/browserStorage.ts";
import { cloudActions } from "./cloudActions.ts";
import { profileActions } from "./profileActions.ts";
import { IDLE, signInActions } from "./signIn.ts";
import { type AccountStoreState, activeAccountId, isSignedIn, withCloudClip } from "./state.ts";

const EVER_SIGNED_IN_KEY = "velmora.account.everSignedIn";
const NO_BRIDGE =
  "This window is running without the Velmora bridge, so the account panel is unavailable. Reopen Velmora.";
/** The answers to these commands are of use only to the account that asked. */
const OWNED_ANSWERS = /^account\.profile\./;

export const useAccountStore = create<AccountStoreState>((set, get) => {
  function adopt(
    section: AccountSection | null,
    /** The error that was answered together with the section. Without one the section's own last error is shown. */
    refusal?: AccountErrorRecord | null,
    also: Partial<AccountStoreState> = {},
  ) {
    const before = get().section;
    const active = isSignedIn(section);
    const accountId = activeAccountId(section);
    const hasSignedIn = active && refusal === undefined;
    if (hasSignedIn) setFlag(EVER_SIGNED_IN_KEY);
    set({
      section,
      lastError: refusal === undefined ? (section?.last_error ?? null) : refusal,
      ...(hasSignedIn && { everSignedIn: true }),
      ...(accountId !== activeAccountId(before) && {
        epoch: get().epoch + 1,
        profile: null,
        profileSaving: false,
        profileError: null,
        cloudClips: {},
        postedClips: [],
        morePostedClips: null,
      }),
      ...(isSignedIn(before) && !active && { signIn: IDLE }),
      ...(!section?.cloud.sync_enabled && { uploadPrompt: null }),
      ...(!section?.cloud.asks_anew && { consentDeclined: false }),
      ...also,
    });
  }

  return {
    section: null,
    unavailable: null,
    hydrated: false,
    everSignedIn: readFlag(EVER_SIGNED_IN_KEY),
    localOnly: false,
    signIn: IDLE,
    epoch: 0,
    cloudClips: {},
    consentPrompt: null,
    consentDeclined: false,
    consentSubmitting: false,
    consentOutcome: null,
    uploadPrompt: null,
    profile: null,
    profileSaving: false,
    profileError: null,
    postedClips: [],
    morePostedClips: null,
    posting: [],
    unposting: [],
    lastError: null,
    busy: false,
    online: globalThis.navigator?.onLine !== false,

    adoptBootstrap(account) {
      // Every change is pushed, so what was heard while the bootstrap was on its way is at least as new.
      if (get().section) return;
      const unavailable = account?.status === "unavailable" ? account.reason : null;
      adopt(sectionOf(account), undefined, { hydrated: true, unavailable });
    },

    applyEvent({ type, payload }) {
      if (type === "account-state") {
        const { section, epoch, loadProfile } = get();
        adopt(payload, undefined, { hydrated: true, unavailable: null });
        // The username was chosen on the web site, and the profile here does not have it yet.
        const isRenamed = usernameIn(section) !== usernameIn(payload);
        if (isRenamed && epoch === get().epoch) void loadProfile();
      }
      if (type === "cloud-clip") {
        const earlier = get().cloudClips[payload.clip_id];
        set(withCloudClip(get(), payload));
        const isTakenDown = earlier?.to_be_taken_down && !payload.to_be_taken_down;
        if (isTakenDown || (earlier && earlier.posted !== payload.posted)) get().followPosts();
      }
      if (type === "account-notice" && payload.error) set({ lastError: payload.error });
    },

    async send(command) {
      const bridge = window.velmoraAccount;
      if (!bridge) {
        set({ unavailable: NO_BRIDGE });
        return null;
      }
      const { epoch } = get();
      set({ busy: true });
      const result = await bridge.command(command).catch(() => null);
      set({ busy: false });
      const isForAnother = OWNED_ANSWERS.test(command.type) && epoch !== get().epoch;
      if (!result || isForAnother) return null;
      if ("account" in result) adopt(result.account, result.type === "error" ? result.error : undefined);
      // The service answers again, so the last error is over. Opening a page is no such answer, and support
      // may need the error's reference.
      else if (result.type !== "opened") set({ lastError: get().section?.last_error ?? null });
      return result;
    },

    async retryAccount() {
      const { section, unavailable } = get();
      const result = await get().send({ type: "account.get-state" });
      if (result?.type === "state") return set({ unavailable: null, hydrated: true });
      // An error brings an empty section along, which would read as an ordinary sign-out.
      adopt(section, get().lastError, { unavailable });
    },

    chooseLocalOnly() {
      // Whoever goes on without an account need not read why a sign-in failed.
      set({ localOnly: true, lastError: null });
      // Nobody waits any more for the sign-in code to be approved. While it is open, the sidebar calls this computer
      // signed in.
      if (["starting", "waiting"].includes(get().signIn.phase))
        void get().send({ type: "account.sign-in.cancel" });
    },

    exitLocalOnly: () => set({ localOnly: false, signIn: IDLE }),
    setOnline: (online) => set({ online }),

    ...signInActions(set, get),
    ...cloudActions(set, get),
    ...profileActions(set, get),
  };
});

const usernameIn = (section: AccountSection | null) => section?.account.safe_profile?.username;

function sectionOf(account: AccountBootstrapSection | undefined): AccountSection | null {
  if (account?.status !== "ready") return null;
  const { status: _, ...section } = account;
  return section;
}
