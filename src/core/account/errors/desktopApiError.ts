import type { AccountErrorRecord, DesktopAccountErrorCode, Verdict } from "#contract/account/errors.ts";
import { ApiError, type FailureFacts, type FieldError, RequestFailure } from "../api/apiError.ts";
import { COPY, type CustomerTexts } from "./customerTexts.ts";
import { verdictOf } from "./verdict.ts";

const MAX_MESSAGE_LENGTH = 2000;
const MAX_REQUEST_ID_LENGTH = 200;

/** Any failure of the account and cloud layers. Its message is for the customer: the code's own, unless one is given. */
export class DesktopApiError extends RequestFailure<DesktopAccountErrorCode> {
  override readonly name: string = "DesktopApiError";

  constructor(facts: FailureFacts & { code: DesktopAccountErrorCode; message?: string }) {
    super({ ...facts, message: facts.message ?? COPY[facts.code].message });
  }

  /** The message and the service's complaints about fields, the only words of the service that the user sees. */
  get detail(): string {
    const complaints = this.fields.map(describeFieldError).filter(Boolean);
    return [this.message, ...complaints].join(" ").slice(0, MAX_MESSAGE_LENGTH);
  }

  toAccountError(): AccountErrorRecord {
    const { code, detail, requestId, verdict } = this;
    return accountError(code, { message: detail, request_id: requestId, verdict });
  }
}

function describeFieldError(complaint: FieldError): string {
  const field = complaint.field.trim();
  const message = complaint.message.trim();
  if (!message) return "";
  const sentence = message.toLowerCase().startsWith(field.toLowerCase()) ? message : `${field} ${message}`;
  return /[.!?]$/.test(sentence) ? sentence : `${sentence}.`;
}

export function accountError(
  code: DesktopAccountErrorCode,
  overrides: Partial<CustomerTexts> & { request_id?: string | null; verdict?: Verdict } = {},
): AccountErrorRecord {
  const text = (name: keyof CustomerTexts) => overrides[name] ?? COPY[code][name];
  return {
    code,
    message: text("message"),
    what_still_works: text("what_still_works"),
    what_is_blocked: text("what_is_blocked"),
    local_is_safe: true,
    next_action: text("next_action"),
    verdict: overrides.verdict ?? verdictOf(code),
    ...(overrides.request_id && { request_id: overrides.request_id.slice(0, MAX_REQUEST_ID_LENGTH) }),
  };
}

export function toDesktopApiError(cause: unknown): DesktopApiError {
  if (cause instanceof DesktopApiError) return cause;
  if (cause instanceof ApiError) {
    const tooOld = cause.status === 403 && cause.message.includes("client_upgrade_required");
    const { status, requestId, retryAfterSeconds, fields, verdict } = cause;
    const code = tooOld ? "client_upgrade_required" : cause.code;
    return new DesktopApiError({ code, status, requestId, retryAfterSeconds, fields, verdict, cause });
  }
  const aborted = cause instanceof Error && cause.message === "aborted";
  return new DesktopApiError({ code: aborted ? "aborted" : "internal", cause });
}

export const toAccountError = (thrown: unknown): AccountErrorRecord =>
  toDesktopApiError(thrown).toAccountError();

/** The service no longer has what the request was about. */
export const isGone = (thrown: unknown): boolean => toDesktopApiError(thrown).verdict === "never";
