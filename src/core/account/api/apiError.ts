import {
  type DesktopAccountErrorCode,
  ERROR_CODES,
  type ErrorCode,
  type Verdict,
} from "#contract/account/errors.ts";
import { isRecord } from "#model/isRecord.ts";
import { isPassing, verdictOf } from "../errors/verdict.ts";

/** The service's complaint about one field, which it names by a dotted path. */
export interface FieldError {
  field: string;
  message: string;
}

/** What is known of a failed request besides its code. */
export interface FailureFacts {
  /** The HTTP status; 0 when no answer came. */
  status?: number;
  requestId?: string | null;
  retryAfterSeconds?: number | null;
  fields?: FieldError[];
  /** Takes the place of the verdict that follows from code and status. */
  verdict?: Verdict | undefined;
  cause?: unknown;
}

/** A failed request. `Code` lists the codes that it can have. */
export class RequestFailure<Code extends DesktopAccountErrorCode> extends Error {
  readonly code: Code;
  readonly status: number;
  readonly requestId: string | null;
  readonly retryAfterSeconds: number | null;
  readonly fields: FieldError[];
  readonly verdict: Verdict;

  constructor(facts: FailureFacts & { code: Code; message: string }) {
    super(facts.message, { cause: facts.cause });
    this.code = facts.code;
    this.status = facts.status ?? 0;
    this.requestId = facts.requestId ?? null;
    this.retryAfterSeconds = facts.retryAfterSeconds ?? null;
    this.fields = facts.fields ?? [];
    this.verdict = facts.verdict ?? verdictOf(this.code, this.status);
  }

  /** The very same request could succeed later. */
  get isPassing(): boolean {
    return isPassing(this);
  }
}

/** One exchange with the service failed. Its message is not meant for the customer. */
export class ApiError extends RequestFailure<ErrorCode | "network_error" | "aborted" | "invalid_response"> {
  override readonly name = "ApiError";
  /** The body of a refusal, which may name a code that only its route knows. */
  body?: unknown;
}

/** An answer of any status, its body parsed. */
export interface Exchange {
  status: number;
  headers: Headers;
  body: unknown;
}

const CODE_OF_STATUS: Partial<Record<number, ErrorCode>> = {
  400: "invalid_request",
  401: "unauthenticated",
  403: "forbidden",
  404: "not_found",
  409: "conflict",
  429: "rate_limited",
};

export const textOrNull = (value: unknown): string | null => (typeof value === "string" ? value : null);

export function errorFromExchange({ status, headers, body }: Exchange): ApiError {
  const envelope = isRecord(body) && isRecord(body.error) ? body.error : undefined;
  const complaints = Array.isArray(envelope?.fields) ? envelope.fields.filter(isRecord) : [];
  const error = new ApiError({
    status,
    code: ERROR_CODES.find((code) => code === envelope?.code) ?? CODE_OF_STATUS[status] ?? "internal",
    message: textOrNull(envelope?.message) || `Request failed with status ${status}`,
    fields: complaints.map(({ field, message }) => ({
      field: textOrNull(field) ?? "",
      message: textOrNull(message) ?? "",
    })),
    requestId: textOrNull(envelope?.request_id) ?? headers.get("x-request-id"),
    retryAfterSeconds: parseRetryAfter(headers.get("retry-after")),
    // Without the service's envelope the answer is that of a gateway, which cannot know whether the record is gone.
    verdict: !envelope && verdictOf("internal", status) === "never" ? "again" : undefined,
  });
  return Object.assign(error, { body });
}

/** The seconds that the answer asks to wait, whether it names them or a date. */
export function parseRetryAfter(text: string | null | undefined): number | null {
  if (!text) return null;
  const seconds = Number.isFinite(Number(text))
    ? Number(text)
    : Math.round((Date.parse(text) - Date.now()) / 1000);
  return Number.isNaN(seconds) ? null : Math.max(0, seconds);
}
