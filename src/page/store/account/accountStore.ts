import { create } from "zustand";
import type { AccountErrorRecord, AccountSection, CloudClipView } from "#contract/account/section.ts";
import type { AccountBootstrapSection } from "#contract/desktopApi.ts";

/** What the page knows of the account. */
export interface AccountStoreState {
  /** Null until one was adopted, and while the account service is unavailable. */
  section: AccountSection | null;
  /** Why the account service is unavailable. */
  unavailable: string | null;
  /** False until the first word about the account has arrived. */
  hydrated: boolean;
  /** An account was active on this computer at least once. */
  everSignedIn: boolean;
  /** "Continue without an account": asked again at every launch. */
  localOnly: boolean;
  cloudClips: Record<string, CloudClipView>;
  lastError: AccountErrorRecord | null;
  online: boolean;

  adoptBootstrap(account: AccountBootstrapSection | undefined): void;
  chooseLocalOnly(): void;
  exitLocalOnly(): void;
  setOnline(online: boolean): void;
}

export const EVER_SIGNED_IN_KEY = "velmora.account.everSignedIn";

export const useAccountStore = create<AccountStoreState>((set, get) => ({
  section: null,
  unavailable: null,
  hydrated: false,
  everSignedIn: readFlag(EVER_SIGNED_IN_KEY),
  localOnly: false,
  cloudClips: {},
  lastError: null,
  online: globalThis.navigator?.onLine !== false,

  adoptBootstrap(account) {
    const section = sectionOf(account);
    const active = activeAccountId(section) !== null;
    if (active) writeFlag(EVER_SIGNED_IN_KEY);
    set({
      section,
      unavailable: account?.status === "unavailable" ? account.reason : null,
      hydrated: true,
      everSignedIn: active || get().everSignedIn,
      lastError: section?.last_error ?? null,
    });
  },
  chooseLocalOnly: () => set({ localOnly: true }),
  exitLocalOnly: () => set({ localOnly: false }),
  setOnline: (online) => set({ online }),
}));

function sectionOf(account: AccountBootstrapSection | undefined): AccountSection | null {
  if (account?.status !== "ready") return null;
  const { status: _, ...section } = account;
  return section;
}

/** A signed-out section can still carry the last profile; it does not count. */
export function activeAccountId(section: AccountSection | null): string | null {
  return section?.account.status === "active" ? (section.account.safe_profile?.id ?? null) : null;
}

/** Storage may be missing or refuse; the flag is a convenience. */
function readFlag(key: string): boolean {
  try {
    return localStorage.getItem(key) === "1";
  } catch {
    return false;
  }
}

function writeFlag(key: string): void {
  try {
    localStorage.setItem(key, "1");
  } catch {}
}
