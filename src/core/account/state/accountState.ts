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
import { describeError, isoNow, type Logger, SerialQueue, systemClock } from "#core/common/index.ts";
import type { ListedClip } from "#model/clip.ts";
import type { AccountApiClient } from "../api/accountApi.ts";
import { DesktopApiError, toAccountError } from "../errors/desktopApiError.ts";
import type { SessionManager } from "../session/sessionManager.ts";
import { type AccountCache, type AccountFacts, type Consent, NO_FACTS, type Word } from "./accountCache.ts";
import { accountOf, isNewClip, signedIn, signedOut, signInsOfOthers } from "./newClips.ts";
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
 * Owns the section from which the page learns all about the account, and what may leave this computer for it: by what was
 * said here, and by what the service says of the account. Emits "change" at once when a consent ends, since cloud exports
 * stop by it.
 */
export class AccountState extends EventEmitter<{
  change: [{ section: AccountSection }];
  /** Somebody else has signed in, and the service has yet to say what they have switched on. */
  "other-account": [];
  /** It is known who has signed in, and what they allow. */
  "signed-in": [];
}> {
  private cloud?: UploadQueue;
  /** The service hears of "on" and "off" in the order in which they were pressed. */
  private readonly telling = new SerialQueue();
  private offPresses = 0;
  private lastError: AccountErrorRecord | null = null;
  /** Set while a refresh that failed waits to be repeated. */
  private retry?: NodeJS.Timeout;
  private built?: { section: AccountSection; text: string };
  /** Set from a clip's change until the section has followed. */
  private clipsChanged?: NodeJS.Immediate;

  constructor(
    private readonly cache: AccountCache,
    private readonly api: AccountApiClient,
    private readonly session: SessionManager,
    private readonly logger: Logger,
  ) {
    super();
    api.bindGate(this);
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
    return this.cache.close();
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

  /** The section, once the saved sign-in has been read. Sends no request. */
  async hydrate(): Promise<AccountSection> {
    await this.session.hydrate();
    return this.rebuild();
  }

  /** Why no upload may start; null when one may. */
  blockedReason(): (typeof CLOUD_BLOCKED_REASONS)[number] | null {
    return this.session.currentStatus === "active" ? this.refusalOfClips() : "not_signed_in";
  }

  /** Why nothing that is recorded now may come to the cloud, not even after the next sign-in; null when it may. */
  refusalOfClips(): "consent_required" | "sync_off" | null {
    if (this.consent) return null;
    return this.word === "over" && !this.facts.cloud.server_sync_enabled ? "sync_off" : "consent_required";
  }

  /** The account that new clips belong to, also while its sign-in has run out. */
  get ownerOfClips(): string | null {
    return this.session.accountId ?? this.facts.account_id;
  }

  mediaTracksConsented(): boolean {
    return this.consent?.media_tracks_enabled === true;
  }

  /** Whether new clips are uploaded without a question, be it after the next sign-in. */
  autoUploadEnabled(): boolean {
    return this.consent?.auto_upload === true;
  }

  /**
   * Whether the clip is new and may be uploaded without a question, or is in the account's cloud library already. Any other
   * leaves this computer only when somebody chooses it.
   */
  isNewClip(clip: ListedClip): boolean {
    const { consent, ownerOfClips } = this;
    if (!consent?.auto_upload || ownerOfClips === null) return false;
    if (clip.cloudSource) return clip.cloudSource.accountId === ownerOfClips;
    const since = consent.auto_upload_since ?? consent.consented_at;
    return isNewClip(clip, ownerOfClips, since, this.cache.facts.sign_ins);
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
      if (!isStale()) await this.adopt(me, { fetched_at: isoNow(systemClock) });
      await this.tellOff();
    } catch (thrown) {
      const error = toAccountError(thrown);
      this.logger.info("account_me_refresh_failed", { code: error.code, request_id: error.request_id });
      if (!isStale()) this.lastError = error;
      this.tryLater();
    }
    return this.rebuild();
  }

  /** Another computer may switch sync off while nobody looks at this one, which records or uploads for hours. */
  async lookForOff(): Promise<void> {
    if (this.blockedReason()) return;
    const { cloud } = await this.api.call((api) => api.getMe());
    if (!cloud.sync_enabled) await this.refresh();
  }

  /**
   * No consent exists without the service's acknowledgement. It covers nothing that was asked for before, and an "off" that
   * is pressed meanwhile holds.
   */
  async enableCloudSync(choices: Omit<CloudConsent, "consented_at">): Promise<AccountSection> {
    const { copy_version, media_tracks_enabled, auto_upload } = choices;
    const { offPresses } = this;
    const me = await this.telling.run(async () => {
      const answer = await this.switchSync(true);
      if (!this.consent) await this.steerQueue((queue) => queue.withdraw());
      return answer;
    });
    if (offPresses !== this.offPresses) return this.rebuild();
    this.logger.info("cloud_sync_enabled", { copy_version, media_tracks: media_tracks_enabled });
    const word = { copy_version, consented_at: isoNow(systemClock), media_tracks_enabled, auto_upload };
    await this.adopt(me, { word });
    return this.rebuild();
  }

  async updateCloudConsent(choices: Partial<ConsentChoices>): Promise<AccountSection> {
    const { consent } = this;
    if (!consent) throw new Error("Turn cloud sync on before changing what it covers.");
    const { media_tracks_enabled = consent.media_tracks_enabled, auto_upload = consent.auto_upload } =
      choices;
    this.logger.info("cloud_consent_updated", {
      copy_version: consent.copy_version,
      media_tracks: media_tracks_enabled,
      auto_upload,
    });
    const isSwitchedOn = auto_upload && !consent.auto_upload;
    const auto_upload_since = isSwitchedOn ? isoNow(systemClock) : consent.auto_upload_since;
    const saved = this.say({ ...consent, media_tracks_enabled, auto_upload, auto_upload_since });
    await Promise.all([saved, this.refreshGate()]);
    return this.rebuild();
  }

  /** The uploads stop at once, and what was to be posted no longer is, however long the service takes for the rest. */
  async signOut(lastRequests: () => Promise<unknown>): Promise<void> {
    const sign_ins = signedOut(this.cache.facts.sign_ins, isoNow(systemClock));
    const saved = this.cache.change({ sign_ins });
    // A post that is on its way is called off by this, and then has to be taken down, too.
    const told = this.refreshGate().then(lastRequests);
    await Promise.all([saved, this.session.logout(told)]);
  }

  /** Nothing more leaves this computer. The service is told as soon as it can be, unless "on" is pressed before. */
  async disableCloudSync(): Promise<AccountSection> {
    this.offPresses++;
    const saved = this.say("off");
    await Promise.all([saved, this.steerQueue((queue) => queue.withdraw())]);
    await this.tellOff().catch((error) => {
      this.tryLater();
      throw error;
    });
    return this.rebuild();
  }

  /** Tells the service of an "off" that it has not heard of. */
  tellOff(): Promise<void> {
    return this.telling.run(async () => {
      const { accountId } = this.session;
      if (accountId !== null && this.cache.facts.words[accountId] === "off")
        await this.adopt(await this.switchSync(false));
    });
  }

  /** The cached facts serve only the account they are about; while nobody is signed in they say who was last. */
  private get facts(): AccountFacts {
    const { facts } = this.cache;
    const { currentStatus, accountId } = this.session;
    return currentStatus !== "active" || (accountId !== null && accountId === facts.account_id)
      ? facts
      : NO_FACTS;
  }

  /** What was said last for the account about cloud sync. Nothing once it has signed out, until it is back. */
  private get word(): Word | undefined {
    const { words, sign_ins } = this.facts;
    return words[accountOf(sign_ins) ?? ""];
  }

  private get consent(): Consent | null {
    const { word } = this;
    return typeof word === "object" && word.copy_version >= COPY_VERSION ? word : null;
  }

  /** Holds at once. */
  private async say(word: Word): Promise<void> {
    const { ownerOfClips } = this;
    if (ownerOfClips === null) return;
    const saved = this.cache.change({ words: { ...this.cache.facts.words, [ownerOfClips]: word } });
    this.rebuild();
    await saved;
  }

  private tryLater(): void {
    this.retry ??= setTimeout(() => this.refresh(), RETRY_MS).unref();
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

  /** The service's sync ends with that of any computer, and with it the consent that was given here. */
  private async adopt(me: Me, known: { word?: Word; fetched_at?: string } = {}): Promise<void> {
    const wasPending = this.accountView().status === "pending";
    const { words, sign_ins, fetched_at, account_id } = this.cache.facts;
    const { id } = me.account;
    if (account_id !== null && account_id !== id) this.emit("other-account");
    const { [id]: before, ...others } = words;
    const { word = before } = known;
    const isOver = !me.cloud.sync_enabled;
    const now = isOver ? (word === "off" ? undefined : word && "over") : word;
    const saved = this.cache.change({
      account_id: id,
      safe_profile: safeProfileFrom(me),
      cloud: { server_sync_enabled: me.cloud.sync_enabled, retention_ends_at: me.cloud.retention_ends_at },
      words: now ? { ...others, [id]: now } : others,
      sign_ins: this.session.isLeaving ? sign_ins : signedIn(sign_ins, id, isoNow(systemClock)),
      fetched_at: known.fetched_at ?? fetched_at,
    });
    const remembered = this.session.rememberAccountId(id);
    if (now === "over" && before !== now) {
      this.rebuild();
      await this.steerQueue((queue) => queue.withdraw());
    }
    await Promise.all([saved, remembered]);
    await this.refreshGate();
    if (accountOf(sign_ins) !== id) this.emit("signed-in");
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
    const { consent, facts } = this;
    const others = signInsOfOthers(facts.sign_ins, facts.account_id);
    const blocked_reason = this.blockedReason();
    const content = {
      version: ACCOUNT_CONTRACT_VERSION,
      account: this.accountView(),
      session: this.session.view(),
      cloud: {
        available: true,
        sync_enabled: blocked_reason === null,
        consent,
        asks_anew: this.word === "over" && facts.cloud.server_sync_enabled,
        retention_ends_at: facts.cloud.retention_ends_at,
        ...(others.length > 0 && {
          others_signed_in: others.map(({ since, until }) => ({ since, until })),
        }),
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
