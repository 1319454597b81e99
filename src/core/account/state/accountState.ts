import { EventEmitter } from "node:events";
import { ACCOUNT_CONTRACT_VERSION, type AccountErrorRecord } from "#contract/account/errors.ts";
import type {
  AccountSection,
  AccountView,
  CLOUD_BLOCKED_REASONS,
  CloudConsent,
  CloudSyncSummary,
} from "#contract/account/section.ts";
import type { Me } from "#contract/service/account.ts";
import { describeError, isoNow, type Logger, systemClock } from "#core/common/index.ts";
import type { AccountApiClient } from "../api/accountApi.ts";
import { DesktopApiError, toAccountError } from "../errors/desktopApiError.ts";
import type { SessionManager } from "../session/sessionManager.ts";
import { AccountCache, type AccountFacts, NO_FACTS } from "./accountCache.ts";
import { NO_CLOUD_CLIPS, pendingReason, safeProfileFrom } from "./views.ts";

/** The first wording of the consent dialog that covers all that is sent; a consent to an older one counts as none. */
const COPY_VERSION = 1;
const RETRY_MS = 30_000;

type ConsentChoices = Pick<CloudConsent, "media_tracks_enabled" | "auto_upload">;

/** The queue of uploads, as far as the account state steers it. */
interface UploadQueue {
  /** Blocks or releases its clips by `blockedReason`, and stops the running upload when the gate is shut. */
  refreshGate(): Promise<unknown>;
  /** Forgets what was asked for under the consent that this account has ended. */
  withdraw(): Promise<unknown>;
  /** Tries the uploads that were given up once more. */
  tryAgain(): Promise<unknown>;
  summary(): CloudSyncSummary;
  on(event: "clip", listener: () => void): unknown;
}

/**
 * Owns the section from which the page learns all about the account, and the gate that uploads must pass. Emits "change"
 * at once when a consent ends, since cloud exports stop by it.
 */
export class AccountState extends EventEmitter<{ change: [{ section: AccountSection }] }> {
  private readonly cache: AccountCache;
  private cloud?: UploadQueue;
  private lastError: AccountErrorRecord | null = null;
  /** Set while a refresh that failed waits to be repeated. */
  private retry?: NodeJS.Timeout;
  private built?: { section: AccountSection; text: string };
  /** Set from a clip's change until the section has followed. */
  private clipsChanged?: NodeJS.Immediate;

  constructor(
    directory: string,
    private readonly api: AccountApiClient,
    private readonly session: SessionManager,
    private readonly logger: Logger,
  ) {
    super();
    this.cache = new AccountCache(directory, logger);
    session.on("status", ({ status }) => {
      this.rebuild();
      // Uploads go to addresses that need no token, so they would not stop by themselves at a sign-out.
      if (status !== "active") void this.refreshGate();
    });
  }

  /** Resolves once what was decided last, such as the end of a consent, is on disk. */
  dispose(): Promise<void> {
    this.stopRetrying();
    this.removeAllListeners();
    return this.cache.settled();
  }

  attachCloud(queue: UploadQueue): void {
    this.cloud = queue;
    // A whole library can change at once; that is one change of the section.
    queue.on("clip", () => {
      this.clipsChanged ??= setImmediate(() => this.rebuild());
    });
    this.rebuild();
  }

  section(): AccountSection {
    return this.built && !this.clipsChanged ? this.built.section : this.rebuild();
  }

  /** The section, once the saved sign-in and the saved facts have been read. Sends no request. */
  async hydrate(): Promise<AccountSection> {
    await this.cache.load();
    await this.session.hydrate();
    return this.rebuild();
  }

  /** Whom the saved facts are about, signed in or not. */
  async lastAccountId(): Promise<string | null> {
    await this.cache.load();
    return this.cache.facts.account_id;
  }

  /** Why no upload may start; null when one may. */
  blockedReason(): (typeof CLOUD_BLOCKED_REASONS)[number] | null {
    return this.session.currentStatus === "active" ? this.refusalOfClips() : "not_signed_in";
  }

  /** Why nothing that is recorded now may come to the cloud, not even after the next sign-in; null when it may. */
  refusalOfClips(): "consent_required" | "sync_off" | null {
    const { consent, cloud } = this.facts;
    if (!consent || consent.copy_version < COPY_VERSION) return "consent_required";
    return cloud.server_sync_enabled ? null : "sync_off";
  }

  /** The account that new clips belong to, also while its sign-in has run out. */
  get ownerOfClips(): string | null {
    return this.session.accountId ?? this.facts.account_id;
  }

  mediaTracksConsented(): boolean {
    return this.facts.consent?.media_tracks_enabled === true;
  }

  /** Whether new clips are uploaded without a question, be it after the next sign-in. */
  autoUploadEnabled(): boolean {
    return this.refusalOfClips() === null && this.facts.consent?.auto_upload === true;
  }

  /**
   * Asks the service who is signed in. A failure shows as the section's last error, over the facts known before, and
   * the question is repeated after a while.
   */
  async refresh(): Promise<AccountSection> {
    this.stopRetrying();
    // The answer would bring back the consent that the sign-out has just put aside.
    if (this.session.currentStatus !== "active" || this.session.isLeaving) return this.rebuild();
    const { signInCount } = this.session;
    const asked = this.cache.facts;
    const isStale = () => signInCount !== this.session.signInCount || asked !== this.cache.facts;
    try {
      const me = await this.api.call((api) => api.getMe());
      this.lastError = null;
      const consent = this.cache.consentOf(me.account.id);
      if (!isStale()) await this.adopt(me, { consent, fetched_at: isoNow(systemClock) });
    } catch (thrown) {
      const error = toAccountError(thrown);
      this.logger.info("account_me_refresh_failed", { code: error.code, request_id: error.request_id });
      if (!isStale()) this.lastError = error;
      this.retry ??= setTimeout(() => this.refresh(), RETRY_MS).unref();
    }
    return this.rebuild();
  }

  /** No consent exists without the service's acknowledgement. */
  async enableCloudSync(choices: Omit<CloudConsent, "consented_at">): Promise<AccountSection> {
    const { copy_version, media_tracks_enabled, auto_upload } = choices;
    const me = await this.switchSync(true);
    this.logger.info("cloud_sync_enabled", { copy_version, media_tracks: media_tracks_enabled });
    const consented_at = isoNow(systemClock);
    await this.adopt(me, { consent: { copy_version, consented_at, media_tracks_enabled, auto_upload } });
    return this.rebuild();
  }

  async updateCloudConsent(choices: Partial<ConsentChoices>): Promise<AccountSection> {
    const { consent } = this.facts;
    if (!consent) throw new Error("Turn cloud sync on before changing what it covers.");
    const { media_tracks_enabled = consent.media_tracks_enabled, auto_upload = consent.auto_upload } =
      choices;
    this.logger.info("cloud_consent_updated", {
      copy_version: consent.copy_version,
      media_tracks: media_tracks_enabled,
      auto_upload,
    });
    const saved = this.cache.replace({
      ...this.facts,
      consent: { ...consent, media_tracks_enabled, auto_upload },
    });
    this.rebuild();
    await Promise.all([saved, this.refreshGate()]);
    return this.rebuild();
  }

  /** The uploads stop at once, and what was to be posted no longer is, however long the service takes for the rest. */
  async signOut(lastRequests: Promise<unknown>): Promise<void> {
    const saved = this.cache.putConsentAside();
    void this.refreshGate();
    await Promise.all([saved, this.session.logout(lastRequests)]);
  }

  /** Nothing more leaves this computer, also when the service cannot be told. */
  async disableCloudSync(): Promise<AccountSection> {
    const { facts } = this;
    const saved = facts.consent && this.cache.replace({ ...facts, consent: null });
    this.rebuild();
    await Promise.all([saved, this.steerQueue((queue) => queue.withdraw())]);
    const me = await this.switchSync(false);
    await this.adopt(me, { consent: null, safe_profile: this.facts.safe_profile });
    return this.rebuild();
  }

  /** The cached facts serve only the account they are about; while nobody is signed in they say who was last. */
  private get facts(): AccountFacts {
    const { facts } = this.cache;
    const { currentStatus, accountId } = this.session;
    return currentStatus !== "active" || (accountId !== null && accountId === facts.account_id)
      ? facts
      : NO_FACTS;
  }

  private stopRetrying(): void {
    clearTimeout(this.retry);
    this.retry = undefined;
  }

  private async switchSync(enabled: boolean): Promise<Me> {
    const { signInCount } = this.session;
    const me = await this.api.call((api) => api.updatePreferences({ cloud_sync_enabled: enabled }));
    if (signInCount !== this.session.signInCount) throw new DesktopApiError({ code: "aborted" });
    return me;
  }

  private async adopt(
    me: Me,
    known: Pick<AccountFacts, "consent"> & Partial<Pick<AccountFacts, "safe_profile" | "fetched_at">>,
  ): Promise<void> {
    const wasPending = this.accountView().status === "pending";
    await Promise.all([
      this.cache.replace({
        version: 1,
        account_id: me.account.id,
        safe_profile: safeProfileFrom(me),
        cloud: { server_sync_enabled: me.cloud.sync_enabled, retention_ends_at: me.cloud.retention_ends_at },
        fetched_at: this.facts.fetched_at,
        ...known,
      }),
      this.session.rememberAccountId(me.account.id),
    ]);
    await this.refreshGate();
    if (wasPending && this.accountView().status === "active")
      await this.steerQueue((queue) => queue.tryAgain());
  }

  private refreshGate(): Promise<void> {
    return this.steerQueue((queue) => queue.refreshGate());
  }

  private async steerQueue(steer: (queue: UploadQueue) => Promise<unknown>): Promise<void> {
    if (!this.cloud) return;
    await steer(this.cloud).catch((error) =>
      this.logger.info("account_refresh_deferred", { error: describeError(error) }),
    );
  }

  /** Announces the section only when more than its time has changed. */
  private rebuild(): AccountSection {
    clearImmediate(this.clipsChanged);
    this.clipsChanged = undefined;
    const { consent, cloud } = this.facts;
    const blocked_reason = this.blockedReason();
    const content = {
      version: ACCOUNT_CONTRACT_VERSION,
      account: this.accountView(),
      session: this.session.view(),
      cloud: {
        available: true,
        sync_enabled: blocked_reason === null,
        consent,
        retention_ends_at: cloud.retention_ends_at,
        blocked_reason,
        sync_summary: this.cloud?.summary() ?? NO_CLOUD_CLIPS,
      },
      last_error: this.lastError,
    } as const;
    const section = { ...content, updated_at: isoNow(systemClock) };
    const text = JSON.stringify(content);
    const changed = text !== this.built?.text;
    this.built = { section, text };
    if (changed) this.emit("change", { section });
    return section;
  }

  private accountView(): AccountView {
    const { safe_profile } = this.facts;
    const { currentStatus: status, statusReason } = this.session;
    if (status !== "active") return { status, safe_profile, reason: statusReason };
    const reason = safe_profile && pendingReason(safe_profile);
    return { status: reason ? "pending" : "active", safe_profile, reason };
  }
}
