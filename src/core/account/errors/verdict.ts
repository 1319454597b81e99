import type { AccountErrorRecord, DesktopAccountErrorCode, Verdict } from "#contract/account/errors.ts";

/**
 * By code, what follows from a failure that had no answer, or whose status leaves it open. After any other code the
 * trader has to act.
 */
const VERDICT_OF_CODE: Partial<Record<DesktopAccountErrorCode, Verdict>> = {
  network_error: "away",
  timeout: "away",
  internet_unavailable: "away",
  api_unavailable: "away",
  service_unavailable: "away",
  rate_limited: "away",
  cloud_storage_unavailable: "away",
  internal: "again",
  conflict: "again",
  idempotency_conflict: "again",
  upload_retryable: "again",
  not_found: "never",
};

/** The one place that says what becomes of a failed request. `status` is 0 when no answer came. */
export function verdictOf(code: DesktopAccountErrorCode, status = 0): Verdict {
  const byCode = VERDICT_OF_CODE[code] ?? "trader";
  if (status >= 500 || status === 429 || status === 408) return "away";
  if (status === 404 || status === 410) return "never";
  // The state has changed underneath the request, unless the service names another reason.
  if (status === 409) return byCode === "trader" ? "trader" : "again";
  return status >= 400 ? "trader" : byCode;
}

/** Whether the same request could succeed later. Takes a failure as it is stored and shown. */
export const isPassing = ({
  code,
  verdict = verdictOf(code),
}: Pick<AccountErrorRecord, "code" | "verdict">): boolean => verdict === "again" || verdict === "away";
