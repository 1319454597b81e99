import { accountCommandSchema } from "#contract/account/commands.ts";
import { ACCOUNT_CONTRACT_VERSION, type AccountErrorRecord } from "#contract/account/errors.ts";
import type { AccountResult } from "#contract/account/results.ts";
import type { AccountSection, CloudSyncSummary } from "#contract/account/section.ts";
import { consoleLogger } from "#core/common/index.ts";

/** Answers account commands while no account layer runs: every outcome is a record, never an exception. */

const UNTRUSTED_SENDER: AccountErrorRecord = {
  code: "invalid_request",
  message: "This request did not come from the Velmora window and was refused.",
  what_still_works: "Everything in the Velmora window.",
  what_is_blocked: "The request that was refused.",
  local_is_safe: true,
  next_action: "No action is needed.",
};
const UNREADABLE_COMMAND: AccountErrorRecord = {
  code: "invalid_request",
  message: "Velmora could not understand that request.",
  what_still_works: "Everything else in the app.",
  what_is_blocked: "This one action.",
  local_is_safe: true,
  next_action: "Try again. If it keeps happening, reopen Velmora.",
};
const LAYER_UNAVAILABLE: AccountErrorRecord = {
  code: "api_unavailable",
  message: "The account service did not start on this launch.",
  what_still_works: "Recording, the clip library, standard editing and exporting remain available.",
  what_is_blocked: "Signing in and cloud sync wait until the account service runs.",
  local_is_safe: true,
  next_action: "Quit and reopen Velmora. If it happens again, send a diagnostics report from Settings.",
};
const NO_CLIPS: CloudSyncSummary = {
  local_only: 0,
  queued: 0,
  uploading: 0,
  paused: 0,
  verifying: 0,
  synced: 0,
  update_pending: 0,
  deletion_pending: 0,
  error: 0,
  blocked: 0,
  total: 0,
};

const logger = consoleLogger("account-ipc");

/** `rejectedSender` describes a sender that may not ask; nothing for the application's own page. */
export function answerAccountCommand(command: unknown, rejectedSender: string | undefined): AccountResult {
  const refuse = (error: AccountErrorRecord): AccountResult => ({
    type: "error",
    error,
    account: emptySection(),
  });
  if (rejectedSender !== undefined) {
    logger.warn("account_ipc_rejected_sender", { sender: rejectedSender });
    return refuse(UNTRUSTED_SENDER);
  }
  const checked = accountCommandSchema.safeParse(command);
  if (!checked.success) {
    logger.warn("account_ipc_invalid_command", { issues: checked.error.issues.length });
    return refuse(UNREADABLE_COMMAND);
  }
  return refuse(LAYER_UNAVAILABLE);
}

const emptySection = (): AccountSection => ({
  version: ACCOUNT_CONTRACT_VERSION,
  account: { status: "signed_out", safe_profile: null, reason: null },
  session: {
    client_type: "desktop",
    state: "none",
    expires_at: null,
    installation_id: "unknown",
    installation_label: "",
    persistence: "session_only",
    persistence_reason: "The account service did not start on this launch.",
    sign_in: null,
  },
  cloud: {
    available: false,
    sync_enabled: false,
    consent: null,
    retention_ends_at: null,
    blocked_reason: "not_signed_in",
    sync_summary: NO_CLIPS,
  },
  last_error: LAYER_UNAVAILABLE,
  updated_at: new Date().toISOString(),
});
