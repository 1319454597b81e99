import { randomUUID } from "node:crypto";
import { exponentialBackoff, systemSleep } from "#core/common/index.ts";
import { buildQuery, type Query } from "./addresses.ts";
import { ApiError, type Exchange, errorFromExchange } from "./apiError.ts";

export interface Operation {
  method: "GET" | "POST" | "PUT" | "PATCH" | "DELETE";
  path: string;
  query?: Query;
  body?: unknown;
  rawBody?: { bytes: Uint8Array; contentType: string };
  /** "none": no bearer token, and a 401 renews nothing. */
  auth?: "none";
  /** Carries an idempotency key, and so may be sent again. */
  idempotent?: boolean;
  /** Brings something of a clip into the cloud library, or onto the public page. */
  sharesClip?: boolean;
}

export interface CallOptions {
  signal?: AbortSignal;
  /** The limit for the whole call, with every attempt, every pause and a renewal of the token. */
  totalTimeoutMs?: number;
  /** The limit for one attempt. */
  timeoutMs?: number;
  /** Takes the place of the random key, for operations that carry one. */
  idempotencyKey?: string;
  /** Asked right before each attempt, which may come long after the call. */
  isWanted?: () => boolean;
}

export interface TransportOptions {
  baseUrl: string;
  clientHeader: string;
  installationId: string;
  fetch: (url: string, request: RequestInit) => Promise<Response>;
  getAccessToken: () => Promise<string | null>;
  /** Asked right before each attempt, too: cloud sync may have been switched off since the call. */
  mayShareClips: () => boolean;
  /** Changes when somebody signs in. */
  signInCount: () => number | undefined;
  /** Answers whether the request is to be sent once more. */
  onUnauthorized: (error: ApiError) => Promise<boolean>;
  timeoutMs?: number;
  retry?: Partial<typeof DEFAULT_RETRY>;
}

const DEFAULT_TIMEOUT_MS = 15_000;
const DEFAULT_RETRY = { attempts: 2, baseDelayMs: 250, maxDelayMs: 2000 };
/** Far above any real answer; one that never ends must not fill the memory before its deadline. */
const MAX_ANSWER_BYTES = 32 * 1024 * 1024;

/** Carries operations to the service: headers, deadlines, repeats of what is safe to repeat, one recovery from a 401. */
export class ApiTransport {
  private readonly retry: typeof DEFAULT_RETRY;

  constructor(private readonly options: TransportOptions) {
    this.retry = { ...DEFAULT_RETRY, ...options.retry };
  }

  /** The body of a 2xx answer, unchecked; every other answer fails. */
  async request<T>(operation: Operation, options?: CallOptions): Promise<T> {
    const answer = await this.exchange(operation, options);
    if (!isSuccess(answer.status)) throw errorFromExchange(answer);
    return answer.body as T;
  }

  /** The answer, whatever its status. */
  exchange(operation: Operation, options: CallOptions = {}): Promise<Exchange> {
    const { signal, totalTimeoutMs: ms } = options;
    return interruptible(signal, ms, `Request exceeded its ${ms}ms total deadline`, (stop) =>
      Promise.race([this.attempts(operation, options, stop), failureOf(stop)]),
    );
  }

  private async attempts(operation: Operation, options: CallOptions, signal: AbortSignal): Promise<Exchange> {
    const key = operation.idempotent ? (options.idempotencyKey ?? randomUUID()) : undefined;
    const repeatable = operation.method === "GET" || operation.method === "DELETE" || key !== undefined;
    const timeoutMs = options.timeoutMs ?? this.options.timeoutMs ?? DEFAULT_TIMEOUT_MS;
    const signIn = this.options.signInCount();
    const { attempts, baseDelayMs, maxDelayMs } = this.retry;
    const delay = exponentialBackoff(baseDelayMs, maxDelayMs);
    const ask = async () => {
      signal.throwIfAborted();
      const headers = await this.headers(operation, key);
      // Another account has signed in since: what the first one asked for must not go out in its name.
      if (headers.Authorization && signIn !== this.options.signInCount()) throw aborted();
      const isBarred = operation.sharesClip && !this.options.mayShareClips();
      if (isBarred || options.isWanted?.() === false) throw aborted();
      return interruptible(signal, timeoutMs, `Request timed out after ${timeoutMs}ms`, (stop) =>
        this.send(operation, headers, stop),
      );
    };
    let mayRenew = operation.auth !== "none";
    for (let attempt = 1; ; attempt++) {
      try {
        const answer = await ask();
        if (answer.status !== 401 || !mayRenew) return answer;
        mayRenew = false;
        // This 401 belongs to a sign-in that has been replaced since. The new one needs no renewal.
        if (signIn !== this.options.signInCount()) throw aborted();
        if (!(await this.options.onUnauthorized(errorFromExchange(answer)))) return answer;
      } catch (error) {
        if (!repeatable || !isLost(error) || attempt > attempts) throw error;
        await systemSleep(Math.round((delay(attempt) * (1 + Math.random())) / 2), signal);
      }
    }
  }

  private async headers({ auth, body, rawBody }: Operation, key?: string): Promise<Record<string, string>> {
    const { clientHeader, installationId, getAccessToken } = this.options;
    const token = auth === "none" ? null : await getAccessToken();
    const contentType = rawBody?.contentType ?? (body !== undefined && "application/json");
    return {
      Accept: "application/json",
      "X-Velmora-Client": clientHeader,
      ...(installationId && { "X-Velmora-Installation-Id": installationId }),
      ...(contentType && { "Content-Type": contentType }),
      ...(key && { "Idempotency-Key": key }),
      ...(token && { Authorization: `Bearer ${token}` }),
    };
  }

  private async send(
    { method, path, query, body, rawBody }: Operation,
    headers: Record<string, string>,
    signal: AbortSignal,
  ): Promise<Exchange> {
    const response = await this.options
      .fetch(`${this.options.baseUrl}${path}${buildQuery(query)}`, {
        method,
        headers,
        credentials: "omit",
        redirect: "error",
        signal,
        body: rawBody ? Buffer.from(rawBody.bytes) : JSON.stringify(body),
      })
      .catch((cause) => {
        signal.throwIfAborted();
        throw new ApiError({ code: "network_error", message: "Network request failed", cause });
      });
    return { status: response.status, headers: response.headers, body: await readBody(response) };
  }
}

const isLost = (error: unknown) =>
  error instanceof ApiError && (error.code === "network_error" || error.code === "timeout");

const aborted = () => new ApiError({ code: "aborted", message: "Request aborted" });

export const isSuccess = (status: number): boolean => status >= 200 && status < 300;

/** Runs the work under a signal that fires, with the failure as its reason, at the caller's abort or the deadline. */
async function interruptible<T>(
  outer: AbortSignal | undefined,
  deadlineMs: number | undefined,
  lateMessage: string,
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  if (outer?.aborted) throw aborted();
  const controller = new AbortController();
  const abort = () => controller.abort(aborted());
  const late = () => controller.abort(new ApiError({ code: "timeout", message: lateMessage }));
  const timer = deadlineMs === undefined ? undefined : setTimeout(late, deadlineMs);
  outer?.addEventListener("abort", abort);
  try {
    return await work(controller.signal);
  } finally {
    clearTimeout(timer);
    outer?.removeEventListener("abort", abort);
  }
}

const failureOf = (signal: AbortSignal): Promise<never> =>
  new Promise((_, reject) => signal.addEventListener("abort", () => reject(signal.reason)));

async function readBody(response: Response): Promise<unknown> {
  const { status, headers } = response;
  const text = await readText(response).catch((cause) => {
    throw new ApiError({ code: "network_error", message: "Failed to read response body", cause });
  });
  if (text === "") return undefined;
  try {
    return JSON.parse(text);
  } catch {
    if (!isSuccess(status)) return undefined;
    throw new ApiError({
      status,
      code: "invalid_response",
      message: "Server returned a non-JSON body",
      requestId: headers.get("x-request-id"),
      // As a hotel's sign-in page: the request has not reached the service.
      verdict: "away",
    });
  }
}

async function readText({ body }: Response): Promise<string> {
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  for await (const chunk of body ?? []) {
    bytes += chunk.length;
    if (bytes > MAX_ANSWER_BYTES) throw new Error("The answer does not end.");
    chunks.push(chunk);
  }
  return new TextDecoder().decode(Buffer.concat(chunks));
}
