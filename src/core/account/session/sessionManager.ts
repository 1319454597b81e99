import { EventEmitter } from "node:events";
import type { SignInPollStatus } from "#contract/account/results.ts";
import type { AccountView, SessionView, SignInPrompt } from "#contract/account/section.ts";
import type { TokenAnswer } from "#contract/service/account.ts";
import { describeError, type Logger, parseTime, withTimeLimit } from "#core/common/index.ts";
import type { AccountApiClient, TokenSource } from "../api/accountApi.ts";
import { COPY } from "../errors/customerTexts.ts";
import { DesktopApiError, toDesktopApiError } from "../errors/desktopApiError.ts";
import type { SitePages } from "../sitePages.ts";
import type { CredentialStore, Persistence, StoredCredentials } from "./credentialStore.ts";
import { DeviceFlow } from "./deviceFlow.ts";
import type { Installation } from "./installation.ts";
import { desktopTokens, passwordSignInFailure } from "./signInFailures.ts";

interface Standing {
  status: AccountView["status"];
  reason: string | null;
}

const signedOut = (reason: string | null = null): Standing => ({ status: "signed_out", reason });
const ACTIVE: Standing = { status: "active", reason: null };
const EXPIRED: Standing = { status: "expired", reason: "Your sign-in expired. Sign in again to continue." };
const NOT_SAVED: Persistence = {
  mode: "session_only",
  reason: "Your sign-in could not be saved on this computer, so Velmora keeps it only until you quit.",
};

/** An access token this close to its end is renewed before it is used. */
const ACCESS_SKEW_MS = 30_000;
const DEFAULT_REFRESH_LIFETIME_MS = 365 * 24 * 60 * 60 * 1000;
/** How long a request waits for new tokens. */
const RENEWAL_PATIENCE_MS = 15_000;
/** Longer than that, because the old tokens work only once: to miss this answer costs the sign-in. */
const RENEWAL_TIMEOUT_MS = 60_000;

interface Collaborators {
  api: AccountApiClient;
  credentials: CredentialStore;
  installation: Installation;
  appVersion: string;
  pages: SitePages;
  logger: Logger;
}

/**
 * This computer's sign-in: its status, its tokens and their renewal, the two ways in and the way out. Emits "status"
 * when status or reason change, and "account" when it learns whose tokens it holds, or the user begins to sign out.
 */
export class SessionManager extends EventEmitter<{ status: [Standing]; account: [] }> implements TokenSource {
  /** Counts the sign-ins of this launch: what was begun under one must not end under the next. */
  signInCount = 0;
  #record?: StoredCredentials;
  private standing = signedOut();
  private saveFailed = false;
  private flow?: DeviceFlow;
  /** Counts cancellations, so that a code that arrives after one is not shown. */
  private cancelCount = 0;
  private rotation?: Promise<boolean>;
  /** A refresh token that was sent and got no answer, so it may be used up. */
  private unanswered?: string;
  private restored?: Promise<void>;
  /**
   * The number of the sign-in that the user is signing out of. Its tokens are no longer saved, and its end is
   * no error.
   */
  private leaving?: number;
  private closed = false;

  constructor(private readonly parts: Collaborators) {
    super();
    parts.api.bindTokens(this);
  }

  get currentStatus(): Standing["status"] {
    return this.standing.status;
  }

  get statusReason(): string | null {
    return this.standing.reason;
  }

  /** Null while signed out, and from a sign-in until the service has said whose it is. */
  get accountId(): string | null {
    return this.#record?.account_id ?? null;
  }

  /** The user is signing out, which waits for the service. */
  get isLeaving(): boolean {
    return this.leaving === this.signInCount;
  }

  view(): SessionView {
    const { installation, credentials } = this.parts;
    const { status } = this.standing;
    const { mode, reason } = this.saveFailed ? NOT_SAVED : credentials.persistence();
    return {
      client_type: "desktop",
      state: status === "signed_out" ? "none" : status,
      expires_at: this.#record?.refresh_expires_at ?? null,
      installation_id: installation.id,
      installation_label: installation.label,
      persistence: mode,
      persistence_reason: reason,
      sign_in: this.flow?.prompt ?? null,
    };
  }

  /** Restores the saved sign-in, once and without a request. */
  hydrate(): Promise<void> {
    this.restored ??= this.parts.credentials.load().then((outcome) => {
      if (outcome.status === "loaded") {
        this.#record = outcome.credentials;
        this.setStanding(this.standingOfRecord());
      } else if (outcome.status === "corrupt")
        this.setStanding(signedOut("The stored sign-in could not be read, so this computer was signed out."));
      else if (outcome.status === "unavailable") this.setStanding(signedOut(outcome.reason));
    });
    return this.restored;
  }

  async signInWithPassword(email: string, password: string): Promise<void> {
    this.cancelSignIn();
    const { platform, ...installation } = this.introduction();
    const answer = await this.parts.api
      .call((api) => api.loginDesktop({ email, password, ...installation, client_platform: platform }))
      .catch((error) => Promise.reject(passwordSignInFailure(error)));
    await this.completeSignIn(desktopTokens(answer, "sign-in"));
  }

  async startSignIn(): Promise<SignInPrompt> {
    this.cancelSignIn();
    const { cancelCount } = this;
    const { api, installation } = this.parts;
    const answer = await api.call((client) => client.deviceStart(this.introduction()));
    if (cancelCount !== this.cancelCount) throw new DesktopApiError({ code: "sign_in_cancelled" });
    const flow = new DeviceFlow(answer, api, installation.id);
    this.flow = flow;
    this.setStanding({ status: "pending", reason: null });
    // The code is shown whatever the browser does, and however long it takes.
    void this.openVerification(flow.prompt, "sign_in_browser_open_failed");
    return flow.prompt;
  }

  async pollSignIn(): Promise<SignInPollStatus> {
    const { flow } = this;
    if (!flow) return this.currentStatus === "active" ? "approved" : "idle";
    const outcome = await flow.poll().catch((error) => {
      this.endFlow();
      throw error;
    });
    if (flow !== this.flow) return "cancelled";
    if (outcome.status === "approved") await this.completeSignIn(outcome.tokens);
    // Only the code has ended, not a session. The page itself says what became of the code.
    if (outcome.status === "expired" || outcome.status === "denied") this.endFlow();
    return outcome.status;
  }

  cancelSignIn(): void {
    this.cancelCount++;
    if (this.flow) this.endFlow();
  }

  /** Opens the waiting code's page again; answers its host, or null when nothing was opened. */
  async reopenSignIn(): Promise<string | null> {
    if (!this.flow || this.flow.isExpired) return null;
    return this.openVerification(this.flow.prompt, "sign_in_reopen_failed");
  }

  /** `lastRequests` are those that still need the sign-in. */
  async logout(lastRequests?: Promise<unknown>): Promise<void> {
    this.cancelSignIn();
    const { signInCount } = this;
    const { api, credentials, logger } = this.parts;
    this.leaving = signInCount;
    this.emit("account");
    // Whoever quits before the service has answered must not start signed in.
    void credentials.clear();
    await lastRequests;
    if (this.#record)
      await api
        .call((client) => client.logout())
        .catch(({ code }: DesktopApiError) => logger.info("session_logout_remote_failed", { code }));
    if (signInCount === this.signInCount) await this.wipe(signedOut());
  }

  async getAccessToken(): Promise<string | null> {
    if (!this.#record || this.currentStatus === "expired") return null;
    const { access_token, access_expires_at } = this.#record;
    if (access_token && !this.hasPassed(access_expires_at, ACCESS_SKEW_MS)) return access_token;
    const renewed = await this.refreshAccessToken().catch(() => false);
    return renewed ? (this.#record?.access_token ?? null) : null;
  }

  refreshAccessToken(): Promise<boolean> {
    this.rotation ??= this.rotate().finally(() => {
      this.rotation = undefined;
    });
    return withTimeLimit(this.rotation, RENEWAL_PATIENCE_MS, new DesktopApiError({ code: "timeout" }));
  }

  async endRevoked(): Promise<void> {
    if (this.#record) await this.endRefused("token_invalid", this.#record.refresh_token);
  }

  async rememberAccountId(id: string): Promise<void> {
    if (!this.#record || this.#record.account_id === id) return;
    const saved = this.hold({ ...this.#record, account_id: id });
    this.emit("account");
    await saved;
  }

  /**
   * Renews nothing from now on, and waits for what has begun: a rotation that is cut off loses the sign-in, for the
   * service has spent the token that is on disk.
   */
  async close(): Promise<void> {
    this.closed = true;
    await this.rotation?.catch(() => {});
    await this.parts.credentials.settled();
  }

  private async rotate(): Promise<boolean> {
    if (!this.#record) return false;
    if (this.closed) throw new DesktopApiError({ code: "timeout" });
    const { api, logger } = this.parts;
    const { refresh_token, refresh_expires_at } = this.#record;
    /**
     * The record, as long as it holds the token that was sent. After a sign-out or another sign-in the answer
     * no longer matters.
     */
    const stillHeld = () => (this.#record?.refresh_token === refresh_token ? this.#record : undefined);
    if (this.hasPassed(refresh_expires_at)) {
      await this.wipe(EXPIRED);
      return false;
    }
    try {
      const limit = { timeoutMs: RENEWAL_TIMEOUT_MS };
      const answer = await api.call((client) => client.refresh({ refresh_token }, limit));
      const tokens = desktopTokens(answer, "refresh");
      const replaced = stillHeld();
      if (!replaced) return false;
      await this.hold(recordOf(tokens, Date.now(), replaced));
      // If the clock was wrong at the start, the sign-in has counted as expired until now.
      if (!this.flow) this.setStanding(this.standingOfRecord());
      return true;
    } catch (error) {
      const { status, code, requestId, verdict } = toDesktopApiError(error);
      if (!stillHeld()) return false;
      if (status !== 401 && !["token_invalid", "token_expired", "unauthenticated"].includes(code)) {
        logger.info("session_refresh_deferred", { code });
        this.unanswered = refresh_token;
        throw new DesktopApiError({ code, status, requestId, verdict, cause: error });
      }
      logger.warn("session_refresh_rejected", { code, request_id: requestId ?? undefined });
      await this.endRefused(code, refresh_token);
      return false;
    }
  }

  private endRefused(code: string, refreshToken: string): Promise<void> {
    // A token that was sent twice, since the first answer got lost, looks stolen to the service. No reason to alarm the
    // trader.
    const isRevoked = code === "token_invalid" && refreshToken !== this.unanswered;
    return this.wipe(isRevoked ? signedOut(COPY.token_invalid.message) : EXPIRED);
  }

  private async completeSignIn(tokens: TokenAnswer): Promise<void> {
    this.signInCount++;
    const saved = this.hold(recordOf(tokens, Date.now()));
    this.endFlow();
    await saved;
    this.parts.logger.info("session_signed_in", { session_id: tokens.session_id ?? undefined });
  }

  /** Tokens that cannot be saved serve until the application quits. */
  private async hold(record: StoredCredentials): Promise<void> {
    const { credentials, logger } = this.parts;
    this.#record = record;
    if (this.isLeaving) return;
    try {
      await credentials.save(record);
      this.saveFailed = false;
    } catch (error) {
      this.saveFailed = true;
      logger.warn("credentials_not_persisted", { reason: describeError(error) });
      // The older tokens in the file are used up, or belong to another account.
      await credentials.clear();
    }
  }

  private async wipe(standing: Standing): Promise<void> {
    this.#record = undefined;
    this.saveFailed = false;
    // While a sign-in code waits for approval, the page goes on showing that.
    if (!this.flow) this.setStanding(this.isLeaving ? signedOut() : standing);
    await this.parts.credentials.clear();
  }

  /** Stops waiting for the approval of a code. A sign-in from before stays as good as it was. */
  private endFlow(): void {
    this.flow?.cancel();
    this.flow = undefined;
    this.setStanding(this.standingOfRecord());
  }

  private standingOfRecord(): Standing {
    if (!this.#record) return signedOut();
    return this.hasPassed(this.#record.refresh_expires_at) ? EXPIRED : ACTIVE;
  }

  private setStanding(standing: Standing): void {
    const { status, reason } = this.standing;
    this.standing = standing;
    if (status !== standing.status || reason !== standing.reason) this.emit("status", standing);
  }

  private hasPassed(time: string | null, marginMs = 0): boolean {
    return (parseTime(time) ?? Infinity) <= Date.now() + marginMs;
  }

  private introduction() {
    const { installation, appVersion } = this.parts;
    const { id, label, platform } = installation;
    return { installation_id: id, installation_label: label, platform, app_version: appVersion };
  }

  private openVerification(prompt: SignInPrompt, failureEvent: string): Promise<string | null> {
    const { pages, logger } = this.parts;
    return pages.openAddress(prompt.verification_uri_complete || prompt.verification_uri).catch((error) => {
      // The browser's own complaint quotes the address, and with it the code.
      const message = error instanceof DesktopApiError ? error.message : "The browser could not be opened.";
      logger.warn(failureEvent, { error: message });
      return null;
    });
  }
}

/**
 * Renewed tokens keep what the service's answer lacks from the record that they replace; a new sign-in keeps nothing.
 */
function recordOf(tokens: TokenAnswer, now: number, replaced?: StoredCredentials): StoredCredentials {
  const after = (milliseconds: number) => new Date(now + milliseconds).toISOString();
  const lifetime = tokens.refresh_expires_in;
  return {
    version: 1,
    refresh_token: tokens.refresh_token,
    access_token: tokens.access_token,
    access_expires_at: after(tokens.expires_in * 1000),
    refresh_expires_at:
      typeof lifetime === "number"
        ? after(lifetime * 1000)
        : (replaced?.refresh_expires_at ?? after(DEFAULT_REFRESH_LIFETIME_MS)),
    session_id: tokens.session_id ?? replaced?.session_id ?? null,
    account_id: replaced?.account_id ?? null,
    stored_at: after(0),
  };
}
