import type { StoreApi } from "zustand";
import type { AccountCommand } from "#contract/account/commands.ts";
import type { PostedClipView, ProfileSettingsPatch, ProfileView } from "#contract/account/profile.ts";
import type { AccountEvent, AccountResult } from "#contract/account/results.ts";
import type { AccountErrorRecord, AccountSection, CloudClipView } from "#contract/account/section.ts";
import type { Ticker } from "#contract/account/tickers.ts";
import type { AccountBootstrapSection } from "#contract/desktopApi.ts";

export type SignInFailure =
  "credentials" | "unverified" | "incomplete" | "network" | "error" | "expired" | "denied" | "cancelled";

/** Where the page is in the conversation; the core does the signing in. */
export type SignInState =
  | { phase: "idle" | "starting" | "submitting" | "approved" }
  | { phase: "waiting"; userCode: string; verificationUri: string; intervalSeconds: number }
  | { phase: "failed"; reason: SignInFailure; message: string };

/** What the banner over every view tells. */
export const bannerError = ({
  lastError,
  section,
}: Pick<AccountStoreState, "lastError" | "section">): AccountErrorRecord | null =>
  lastError ?? section?.last_error ?? null;

/** For the screen that asked: it may be the only one in sight. */
export type Outcome = { ok: true } | { ok: false; message: string };

export interface ConsentChoice {
  mediaTracks: boolean;
  autoUpload: boolean;
  uploadExisting: boolean;
}

export type UploadSource = "raw" | "export";

type FieldsOf<Type extends AccountCommand["type"]> = Omit<Extract<AccountCommand, { type: Type }>, "type">;

/** What belongs to one account, and goes when another, or none, is signed in. */
export interface OwnedFields {
  /** Rises with every change of account: an answer asked for under an older one is for somebody else. */
  epoch: number;
  cloudClips: Record<string, CloudClipView>;
  /** The consent dialog is open; `clipId` names the clip whose upload asked for it. */
  consentPrompt: { clipId?: string } | null;
  /** The refusal of the last consent, kept until a screen has shown it. */
  consentOutcome: { clipId?: string; message: string } | null;
  uploadPrompt: { clipId: string } | null;
  profile: ProfileView | null;
  profileSaving: boolean;
  profileError: string | null;
  /** Newest posting first. */
  postedClips: PostedClipView[];
  /** Leads to the older ones that have not been read yet. */
  morePostedClips: string | null;
  /** The clip that is being posted or taken down. */
  postingClipId: string | null;
}

/** What the page knows of the account. */
export interface AccountStoreState extends OwnedFields {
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
  signIn: SignInState;
  consentSubmitting: boolean;
  lastError: AccountErrorRecord | null;
  /** The sign-in or the consent is being changed. */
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

  /** Fails with a sentence for the picker, and leaves the store alone. */
  searchTickers(query: FieldsOf<"tickers.search">): Promise<Ticker[]>;
  refreshCloudList(): Promise<void>;
  openCloudConsent(prompt?: { clipId?: string }): void;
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
  saveProfile(patch: ProfileSettingsPatch): Promise<Outcome>;
  setAvatar(
    bytes: string,
    contentType: FieldsOf<"account.profile.avatar.set">["content_type"],
  ): Promise<Outcome>;
  clearAvatar(): Promise<Outcome>;
  loadPostedClips(): Promise<void>;
  loadMorePostedClips(): Promise<void>;
  postClip(clipId: string): Promise<Outcome>;
  /** Takes the clip's own id or its post's. */
  unpostClip(clipId: string): Promise<Outcome>;
  openProfilePage(): Promise<void>;
  openPostedClip(clipId: string): Promise<void>;
}

export type AccountActions<Names extends keyof AccountStoreState> = (
  set: StoreApi<AccountStoreState>["setState"],
  get: () => AccountStoreState,
) => Pick<AccountStoreState, Names>;

/** A signed-out section can still carry the last profile; it does not count. */
export function activeAccountId(section: AccountSection | null): string | null {
  return section?.account.status === "active" ? (section.account.safe_profile?.id ?? null) : null;
}

/** Why a command failed, in the core's words or, without an answer, in these. Nothing when it did not fail. */
export function refusalOf(result: AccountResult | null, unanswered: string): string | undefined {
  if (!result) return unanswered;
  return result.type === "error" ? result.error.message : undefined;
}

export const outcomeOf = (refusal: string | undefined): Outcome =>
  refusal === undefined ? { ok: true } : { ok: false, message: refusal };

export const withCloudClip = ({ cloudClips }: OwnedFields, view: CloudClipView) => ({
  cloudClips: { ...cloudClips, [view.clip_id]: view },
});
