import type { SignInPrompt } from "#contract/account/section.ts";
import type { DeviceStartAnswer, TokenAnswer } from "#contract/service/account.ts";
import type { AccountApiClient } from "../api/accountApi.ts";
import { toDesktopApiError } from "../errors/desktopApiError.ts";
import { desktopTokens } from "./signInFailures.ts";

type Outcome =
  { status: "pending" | "expired" | "denied" | "cancelled" } | { status: "approved"; tokens: TokenAnswer };

/** One code that waits for approval in the browser (RFC 8628). The device code never leaves this object. */
export class DeviceFlow {
  readonly prompt: SignInPrompt;
  readonly #deviceCode: string;
  private readonly endsAt: number;
  private readonly cancelled = new AbortController();
  private intervalMs: number;
  private polledAt = Date.now();
  private pauseMs: number;

  constructor(
    { device_code, expires_in, interval, ...shown }: DeviceStartAnswer,
    private readonly api: AccountApiClient,
    private readonly installationId: string,
  ) {
    const interval_seconds = Math.max(1, Math.ceil(interval));
    this.#deviceCode = device_code;
    this.intervalMs = interval_seconds * 1000;
    this.pauseMs = this.intervalMs;
    this.endsAt = Date.now() + expires_in * 1000;
    this.prompt = { ...shown, expires_at: new Date(this.endsAt).toISOString(), interval_seconds };
  }

  get isExpired(): boolean {
    return Date.now() >= this.endsAt;
  }

  cancel(): void {
    this.cancelled.abort();
  }

  /** Asks the service at most once per interval, however often it is called. Fails when the flow cannot go on. */
  async poll(): Promise<Outcome> {
    const now = Date.now();
    if (this.isExpired) return { status: "expired" };
    // A clock that was set back is no reason to wait for hours.
    if (Math.abs(now - this.polledAt) < this.pauseMs) return { status: "pending" };
    // One question at a time: the second would be refused while the first one's answer, the tokens, is on its way.
    this.pauseMs = Infinity;
    this.polledAt = now;
    let retryAfterSeconds = 0;
    try {
      const body = { device_code: this.#deviceCode, installation_id: this.installationId };
      const answer = await this.api.call((api) => api.deviceToken(body, { signal: this.cancelled.signal }));
      if (answer.status === "approved") {
        // Only a desktop signs in by such a code, whether or not the answer says so.
        const tokens = { client_type: "desktop", ...(answer.tokens as object) };
        return { status: "approved", tokens: desktopTokens(tokens, "sign-in") };
      }
      if (answer.status !== "slow_down") return answer;
      this.intervalMs = Math.max(this.intervalMs, answer.interval * 1000);
    } catch (thrown) {
      if (this.cancelled.signal.aborted) return { status: "cancelled" };
      const error = toDesktopApiError(thrown);
      if (error.verdict !== "away" && error.code !== "internal") throw error;
      retryAfterSeconds = error.retryAfterSeconds ?? 0;
    } finally {
      this.pauseMs = Math.max(this.intervalMs, retryAfterSeconds * 1000);
    }
    return { status: "pending" };
  }
}
