import { isoNow, type Logger, silentLogger, systemClock } from "#core/common/index.ts";
import { resolveApiOrigin } from "../environment.ts";
import { DesktopApiError, toDesktopApiError } from "../errors/desktopApiError.ts";
import { type ApiClient, createApiClient } from "./apiClient.ts";
import type { ApiError } from "./apiError.ts";
import type { TransportOptions } from "./transport.ts";

export interface TokenSource {
  readonly signInCount: number;
  getAccessToken(): Promise<string | null>;
  /**
   * True when there are new tokens, false when the sign-in is over; fails when the service could not say. Callers that
   * come together share one renewal.
   */
  refreshAccessToken(): Promise<boolean>;
  /** The service has revoked the sign-in, which cannot be renewed. */
  endRevoked(): Promise<void>;
}

interface Options extends Pick<TransportOptions, "baseUrl" | "installationId" | "timeoutMs" | "retry"> {
  appVersion: string;
  logger?: Logger;
}

/** The one door to the service's API: signs requests in, and lets every failure out as a `DesktopApiError`. */
export class AccountApiClient {
  readonly origin: string;
  /** The request id of the latest answer that carried one. */
  lastRequestId: string | null = null;
  /** How far the service's clock is ahead of this computer's, as its latest answer told. */
  private aheadMs = 0;
  private readonly api: ApiClient;
  private readonly logger: Logger;
  private tokens?: TokenSource;
  private gate?: { blockedReason(): string | null };

  constructor({ appVersion, logger = silentLogger, ...options }: Options) {
    this.origin = resolveApiOrigin(options);
    this.logger = logger;
    this.api = createApiClient({
      ...options,
      baseUrl: this.origin,
      clientHeader: `desktop/${appVersion}`,
      getAccessToken: async () => (await this.tokens?.getAccessToken()) ?? null,
      signInCount: () => this.tokens?.signInCount,
      mayShareClips: () => !this.gate?.blockedReason(),
      onUnauthorized: (error) => this.handleUnauthorized(error),
      fetch: async (url, request) => {
        const answer = await fetch(url, request);
        this.lastRequestId = answer.headers.get("x-request-id") || this.lastRequestId;
        const date = Date.parse(answer.headers.get("date") ?? "");
        if (date) this.aheadMs = date - Date.now();
        return answer;
      },
    });
  }

  /** What the service's clock says, but for a second. Computers have clocks of their own. */
  get serviceTime(): string {
    return new Date(Date.now() + this.aheadMs).toISOString();
  }

  bindTokens(tokens: TokenSource): void {
    this.tokens = tokens;
  }

  /** Asked right before each request that shares a clip, since cloud sync may have been switched off after the press. */
  bindGate(gate: { blockedReason(): string | null }): void {
    this.gate = gate;
  }

  async call<T>(operation: (api: ApiClient) => Promise<T>): Promise<T> {
    try {
      return await operation(this.api);
    } catch (thrown) {
      const error = toDesktopApiError(thrown);
      this.logger.warn("api_call_failed", {
        code: error.code,
        status: error.status,
        request_id: error.requestId ?? undefined,
        at: isoNow(systemClock),
      });
      throw error;
    }
  }

  private async handleUnauthorized({ code, requestId }: ApiError): Promise<boolean> {
    if (!this.tokens) return false;
    if (code === "token_invalid") {
      await this.tokens.endRevoked();
      return false;
    }
    const notRefreshed = () =>
      this.logger.info("api_unauthorized_not_refreshed", { request_id: requestId ?? undefined });
    const refreshed = await this.tokens.refreshAccessToken().catch((cause) => {
      notRefreshed();
      // The renewal failed, but the request itself was answered: the service refused it.
      const { code: reason, verdict } = toDesktopApiError(cause);
      throw new DesktopApiError({ code: reason, status: 401, verdict, requestId, cause });
    });
    if (!refreshed) notRefreshed();
    return refreshed;
  }
}
