import type { StoreApi } from "zustand";
import type { AccountCommand } from "#contract/account/commands.ts";
import type { PostedClipView, ProfileSettingsPatch, ProfileView } from "#contract/account/profile.ts";
import type { AccountEvent, AccountResult } from "#contract/account/results.ts";
import type { AccountErrorRecord, AccountSection, CloudClipView } from "#contract/account/section.ts";
import type { Ticker } from "#contract/account/tickers.ts";
import type { AccountBootstrapSection } from "#contract/desktopApi.ts";

export type SignInFailure =
  "credentials" | "unverified" | "incomplete" | "network" | "error" | "expired" | "denied" | "cancelled";

/** How far a sign-in has come. The core does the signing in. */
export type SignInState =
  | { phase: "idle" | "starting" | "submitting" | "approved" }
  | { phase: "waiting"; userCode: string; verificationUri: string; intervalSeconds: number }
  | { phase: "failed"; reason: SignInFailure; message: string };

/** What became of an action. Whoever called it shows the message, as no other part of the page may be in sight. */
export type Outcome = { ok: true } | { ok: false; message: string };

export interface ConsentChoice {
  mediaTracks: boolean;
  autoUpload: boolean;
  uploadExisting: boolean;
}

export type UploadSource = "raw" | "export";

type FieldsOf<Type extends AccountCommand["type"]> = Omit<Extract<AccountCommand, { type: Type }>, "type">;

/** What has asked for the consent to cloud sync, and goes on once it is given. */
export interface ConsentPrompt {
  clipId?: string;
  /** Absent: the clip's upload. */
  goOn?: () => void;
}

/** What the page knows of the account. */
export interface AccountStoreState {
  /** Rises with every change of account: an answer asked for under an older one is for somebody else. */
  epoch: number;
  /** What the core last said of the account. Null until it has, and while the account service is unavailable. */
  section: AccountSection | null;
  /** Why the account service is unavailable. */
  unavailable: string | null;
  /** False until the first word about the account has arrived. */
  hydrated: boolean;
  /** An account was active on this computer at least once. */
  everSignedIn: boolean;
  /** "Continue without an account" was chosen, which holds until the next launch. */
  localOnly: boolean;
  signIn: SignInState;
  /** What the signed-in account's cloud has of each clip, by clip id. */
  cloudClips: Record<string, CloudClipView>;
  /** The consent dialog is open. */
  consentPrompt: ConsentPrompt | null;
  /** The consent that this computer asks for anew was put off. */
  consentDeclined: boolean;
  consentSubmitting: boolean;
  /** The refusal of the last consent, kept until a screen has shown it. */
  consentOutcome: { clipId?: string; message: string } | null;
  uploadPrompt: { clipId: string } | null;
  profile: ProfileView | null;
  profileSaving: boolean;
  profileError: string | null;
  /** Newest posting first. */
  postedClips: PostedClipView[];
  /** The service's cursor for older posts that have not been listed yet. */
  morePostedClips: string | null;
  /** The clips that are being posted. */
  posting: readonly string[];
  /** The posts that are being taken down, each by the id that was asked for. */
  unposting: readonly string[];
  lastError: AccountErrorRecord | null;
  /** A command is under way. */
  busy: boolean;
  online: boolean;

  adoptBootstrap(account: AccountBootstrapSection | undefined): void;
  applyEvent(event: AccountEvent): void;
  /** Null when no answer came, or one for an account that is no longer signed in. */
  send(command: AccountCommand): Promise<AccountResult | null>;
  retryAccount(): Promise<void>;
  chooseLocalOnly(): void;
  exitLocalOnly(): void;
  setOnline(online: boolean): void;

  signInWithPassword(email: string, password: string): Promise<void>;
  startSignIn(): Promise<void>;
  pollSignIn(): Promise<void>;
  cancelSignIn(): Promise<void>;

  /** Rejects with a message for the ticker picker to show. Changes nothing in the store. */
  searchTickers(query: FieldsOf<"tickers.search">): Promise<Ticker[]>;
  refreshCloudList(): Promise<void>;
  openCloudConsent(prompt?: ConsentPrompt): void;
  closeCloudConsent(): void;
  enableCloudSync(choice: ConsentChoice): Promise<Outcome>;
  updateCloudPreferences(patch: FieldsOf<"account.cloud.preferences">): Promise<void>;
  clearConsentOutcome(): void;
  openUploadPrompt(clipId: string): void;
  closeUploadPrompt(): void;
  uploadClip(clipId: string, source?: UploadSource, postWhenSynced?: boolean): Promise<Outcome>;
  /** Ends the upload too, if one runs or waits. */
  deleteCloudCopy(clipId: string): Promise<void>;

  loadProfile(): Promise<void>;
  saveProfile(changes: ProfileSettingsPatch): Promise<Outcome>;
  setAvatar(
    bytes: string,
    contentType: FieldsOf<"account.profile.avatar.set">["content_type"],
  ): Promise<Outcome>;
  clearAvatar(): Promise<Outcome>;
  /** The newest posts, or those that follow the ones that are listed. */
  loadPostedClips(which?: "newest" | "older"): Promise<void>;
  /** One was made or taken down: reads the posts and their number again, once no press on this page is under way. */
  followPosts(): void;
  postClip(clipId: string): Promise<Outcome>;
  /** Withdraws a post that has not been made yet. The clip's upload goes on. */
  callOffPost(clipId: string): Promise<void>;
  /** Takes the clip's own id or its post's. */
  unpostClip(clipId: string): Promise<Outcome>;
  openProfilePage(): Promise<void>;
  openPostedClip(clipId: string): Promise<Outcome>;
}

export type AccountActions<Names extends keyof AccountStoreState> = (
  set: StoreApi<AccountStoreState>["setState"],
  get: () => AccountStoreState,
) => Pick<AccountStoreState, Names>;

/** True also before the service has said who has signed in. */
export const isSignedIn = (section: AccountSection | null): boolean => section?.account.status === "active";

/** Null until the service has said who has signed in. A signed-out section can still carry the last profile. */
export const activeAccountId = (section: AccountSection | null): string | null =>
  isSignedIn(section) ? (section?.account.safe_profile?.id ?? null) : null;

/** Why a command failed, in the core's words, or `unanswered` if no answer came. Undefined when it did not fail. */
export function refusalOf(result: AccountResult | null, unanswered: string): string | undefined {
  if (!result) return unanswered;
  return result.type === "error" ? result.error.message : undefined;
}

export const outcomeOf = (refusal: string | undefined): Outcome =>
  refusal === undefined ? { ok: true } : { ok: false, message: refusal };

export const withCloudClip = ({ cloudClips }: AccountStoreState, view: CloudClipView) => ({
  cloudClips: { ...cloudClips, [view.clip_id]: view },
});
