import { EventEmitter } from "node:events";
import { WebSocket } from "ws";
import {
  type DeveloperLiveEvent,
  type DeveloperLiveStatus,
  type DeveloperLiveStream,
  developerLiveEventSchema,
} from "#contract/account/staff.ts";
import { type AccountApiClient, toDesktopApiError } from "#core/account/index.ts";
import { isoNow, type Logger, systemClock } from "#core/common/index.ts";
import { isRecord } from "#model/isRecord.ts";

const DEVELOPER_LIVE_BACKOFF_MS = { first: 1_000, longest: 30_000 };
const HANDSHAKE_TIMEOUT_MS = 15_000;
const KEEP_ALIVE_MS = 30_000;
const MAX_FRAME_BYTES = 1024 * 1024;

/** Refusals about the account or the service: nothing is retried until a person asks again. */
const REFUSALS = new Map([
  ["forbidden", "This account is not allowed to read the live feed."],
  ["ticket_invalid", "The live feed pass expired before the connection opened. Subscribe again."],
  ["feed_unavailable", "The live feed is unavailable on the server right now."],
]);
const CLOSE_REASONS = new Map([
  ["slow_consumer", "The live feed outran this window and dropped the connection. Reconnecting."],
  ["server_closing", "The server closed the live feed. Reconnecting."],
]);

/** Runs `retry` after the delay, and gives the function that calls it off. */
type Schedule = (retry: () => void, delayMs: number) => () => void;

const afterDelay: Schedule = (retry, delayMs) => {
  const timer = setTimeout(retry, delayMs).unref();
  return () => clearTimeout(timer);
};

/** The socket over which the service streams its events. Its ticket is a credential: never logged, never pushed. */
export class DeveloperLiveService extends EventEmitter<{
  state: [DeveloperLiveStatus];
  event: [DeveloperLiveEvent];
}> {
  private status: DeveloperLiveStatus = { state: "idle", detail: null };
  private streams: DeveloperLiveStream[] = [];
  private backoffMs = DEVELOPER_LIVE_BACKOFF_MS.first;
  /** Aborting it ends the attempt's socket and its pending retry, and silences whatever it still hears. */
  private attempt = new AbortController();

  constructor(
    private readonly api: Pick<AccountApiClient, "call">,
    private readonly logger: Logger,
    private readonly schedule = afterDelay,
  ) {
    super();
  }

  state(): DeveloperLiveStatus {
    return { ...this.status };
  }

  subscribe(requested: DeveloperLiveStream[]): DeveloperLiveStatus {
    const streams = [...new Set(requested)].sort();
    const isRunning = this.status.state === "open" || this.status.state === "connecting";
    if (!isRunning || streams.join() !== this.streams.join()) {
      this.streams = streams;
      this.backoffMs = DEVELOPER_LIVE_BACKOFF_MS.first;
      void this.connect();
    }
    return this.state();
  }

  /** `why` is told to the page when it did not ask for the end itself. */
  unsubscribe(why: string | null = null): DeveloperLiveStatus {
    this.attempt.abort();
    this.setState("closed", why);
    return this.state();
  }

  dispose(): void {
    this.attempt.abort();
    this.setState("idle");
    this.removeAllListeners();
  }

  private async connect(): Promise<void> {
    this.attempt.abort();
    this.attempt = new AbortController();
    const { signal } = this.attempt;
    this.setState("connecting");
    try {
      // A ticket is good for one connection, so every attempt asks for its own.
      const ticket = await this.api.call((client) =>
        client.developerCreateLiveTicket({ streams: this.streams }),
      );
      if (!signal.aborted) this.open(ticket, signal);
    } catch (thrown) {
      const { code } = toDesktopApiError(thrown);
      if (signal.aborted) return;
      if (REFUSALS.has(code)) return this.refuse(code);
      this.logger.warn("developer_live_ticket_failed", { code });
      this.retryLater("The live feed could not be reached. Retrying.");
    }
  }

  private open(ticket: unknown, signal: AbortSignal): void {
    let socket: WebSocket;
    try {
      socket = new WebSocket(String(isRecord(ticket) && ticket.url), {
        handshakeTimeout: HANDSHAKE_TIMEOUT_MS,
        maxPayload: MAX_FRAME_BYTES,
      });
    } catch (thrown) {
      // The error's message quotes the address, ticket and all.
      this.logger.warn("developer_live_socket_unavailable", { error: (thrown as Error).name });
      this.retryLater("The live feed could not be opened. Retrying.");
      return;
    }
    signal.addEventListener("abort", () => socket.close(1000, "client_closed"));
    // Without it the page would say "Live" for ever when the connection broke while the computer slept.
    socket.on("upgrade", (answer) => answer.socket.setKeepAlive(true, KEEP_ALIVE_MS));
    socket.on("open", () => {
      this.backoffMs = DEVELOPER_LIVE_BACKOFF_MS.first;
      this.setState("open");
    });
    socket.on("message", (data, isBinary) => {
      if (!signal.aborted && !isBinary) this.receive(String(data));
    });
    socket.on("error", () => {
      if (!signal.aborted) this.logger.info("developer_live_socket_error");
    });
    socket.on("close", (code, reason) => {
      if (signal.aborted) return;
      this.logger.info("developer_live_socket_closed", { code });
      this.retryLater(CLOSE_REASONS.get(String(reason)) ?? "The live feed disconnected. Reconnecting.");
    });
  }

  private receive(text: string): void {
    let frame: unknown;
    try {
      frame = JSON.parse(text);
    } catch {
      this.logger.warn("developer_live_frame_unreadable");
    }
    if (!isRecord(frame)) return;
    if (frame.type === "hello") this.setState("open");
    if (frame.type === "event") {
      const { data, error } = developerLiveEventSchema.safeParse(frame);
      if (data) this.emit("event", data);
      else this.logger.warn("developer_live_frame_invalid", { issues: error.issues.length });
    }
    if (frame.type === "error") {
      const code = typeof frame.code === "string" ? frame.code : "";
      if (REFUSALS.has(code)) this.refuse(code);
      else {
        this.logger.warn("developer_live_error_frame", { code });
        this.setState(this.status.state, "The live feed reported a problem.");
      }
    }
  }

  private refuse(code: string): void {
    this.attempt.abort();
    this.logger.warn("developer_live_refused", { code });
    this.setState("error", REFUSALS.get(code));
  }

  private retryLater(detail: string): void {
    const delayMs = this.backoffMs;
    this.backoffMs = Math.min(2 * delayMs, DEVELOPER_LIVE_BACKOFF_MS.longest);
    this.attempt.signal.addEventListener(
      "abort",
      this.schedule(() => void this.connect(), delayMs),
    );
    this.logger.info("developer_live_retry_scheduled", { in_ms: delayMs, at: isoNow(systemClock) });
    this.setState("reconnecting", detail);
  }

  private setState(state: DeveloperLiveStatus["state"], detail: string | null = null): void {
    if (state === this.status.state && detail === this.status.detail) return;
    this.status = { state, detail };
    this.emit("state", this.state());
  }
}
