import { create } from "zustand";
import type { AccountErrorRecord, AccountSection } from "#contract/account/section.ts";
import type { AccountBootstrapSection } from "#contract/desktopApi.ts";
import { readFlag, setFlag } from "../../logic/browserStorage.ts";
import { cloudActions } from "./cloudActions.ts";
import { profileActions } from "./profileActions.ts";
import { IDLE, signInActions } from "./signIn.ts";
import {
  type AccountStoreState,
  activeAccountId,
  bannerError,
  type OwnedFields,
  withCloudClip,
} from "./state.ts";

const EVER_SIGNED_IN_KEY = "velmora.account.everSignedIn";
const NO_BRIDGE =
  "This window is running without the Velmora bridge, so the account panel is unavailable. Reopen Velmora.";
/** The commands whose answers and refusals are no business of whoever signs in next. */
const OWNED_ANSWERS = /^(account\.profile|developer)\./;
/** The commands that the buttons of the account wait for. No read that stalls keeps anybody from signing out. */
const CHANGES_ACCOUNT = /^account\.(get-state|logout|sign-in\.|cloud\.(enable|disable|preferences))/;

const nothingOwned = (epoch: number): OwnedFields => ({
  epoch,
  cloudClips: {},
  consentPrompt: null,
  consentOutcome: null,
  uploadPrompt: null,
  profile: null,
  profileSaving: false,
  profileError: null,
  postedClips: [],
  morePostedClips: null,
  postingClipId: null,
});

export const useAccountStore = create<AccountStoreState>((set, get) => {
  let changesUnderWay = 0;

  function adopt(
    section: AccountSection | null,
    lastError: AccountErrorRecord | null = section?.last_error ?? null,
    also: Partial<AccountStoreState> = {},
  ) {
    const before = get().section;
    // Also before the service has said whose the sign-in is.
    const active = section?.account.status === "active";
    if (active) setFlag(EVER_SIGNED_IN_KEY);
    set({
      section,
      lastError,
      ...(active && { everSignedIn: true }),
      ...(activeAccountId(section) !== activeAccountId(before) && nothingOwned(get().epoch + 1)),
      ...(before?.account.status === "active" && !active && { signIn: IDLE }),
      ...(!section?.cloud.sync_enabled && { uploadPrompt: null }),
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
    consentSubmitting: false,
    lastError: null,
    busy: false,
    online: globalThis.navigator?.onLine !== false,
    ...nothingOwned(0),

    adoptBootstrap(account) {
      // Every change is pushed, so what was heard while the bootstrap was on its way is at least as new.
      if (get().section) return;
      const unavailable = account?.status === "unavailable" ? account.reason : null;
      adopt(sectionOf(account), undefined, { hydrated: true, unavailable });
    },

    applyEvent({ type, payload }) {
      if (type === "account-state") adopt(payload, undefined, { hydrated: true, unavailable: null });
      if (type === "cloud-clip") set(withCloudClip(get(), payload));
      if (type === "account-notice" && payload.error) set({ lastError: payload.error });
    },

    async send(command) {
      const bridge = window.velmoraAccount;
      if (!bridge) {
        set({ unavailable: NO_BRIDGE });
        return null;
      }
      const { epoch, lastError: earlierError } = get();
      const change = CHANGES_ACCOUNT.test(command.type) ? 1 : 0;
      changesUnderWay += change;
      set({ busy: changesUnderWay > 0 });
      const result = await bridge.command(command).catch(() => null);
      changesUnderWay -= change;
      set({ busy: changesUnderWay > 0 });
      if (!result || (OWNED_ANSWERS.test(command.type) && epoch !== get().epoch)) return null;
      // Whoever has gone on without an account is not told how their attempt ended, and the console tells its own.
      const toldElsewhere =
        command.type.startsWith("developer.") ||
        (get().localOnly && command.type.startsWith("account.sign-in."));
      if ("account" in result)
        adopt(result.account, result.type === "error" && !toldElsewhere ? result.error : undefined);
      // A good answer ends the trouble before it. Opening the support page does not: its reference is still needed.
      else if (result.type !== "opened" && get().lastError === earlierError)
        set({ lastError: get().section?.last_error ?? null });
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
      set({ localOnly: true, lastError: null });
      // The workspace waits for no code, and one that ran out is no session that expired.
      if (get().signIn.phase !== "idle") void get().send({ type: "account.sign-in.cancel" });
    },

    exitLocalOnly: () => set({ localOnly: false, signIn: IDLE }),
    setOnline: (online) => set({ online }),

    ...signInActions(set, get),
    ...cloudActions(set, get),
    ...profileActions(set, get),
  };
});

/** The message, unless the banner over the view tells the same. */
export const useUntold = (message: string | null | undefined): string | undefined =>
  useAccountStore((state) => (bannerError(state)?.message === message ? undefined : (message ?? undefined)));

/** Lets the store hear what the core pushes, until the returned function is called. */
export const connectAccountEvents = (): (() => void) | undefined =>
  window.velmoraAccount?.onAccountEvent((event) => useAccountStore.getState().applyEvent(event));

function sectionOf(account: AccountBootstrapSection | undefined): AccountSection | null {
  if (account?.status !== "ready") return null;
  const { status: _, ...section } = account;
  return section;
}
