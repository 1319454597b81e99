import type { AccountCommand } from "#contract/account/commands.ts";
import { ACCOUNT_CONTRACT_VERSION, type AccountErrorRecord } from "#contract/account/errors.ts";
import type { AccountSection } from "#contract/account/section.ts";
import { isPassing, NO_CLOUD_CLIPS } from "#core/account/index.ts";

/** What the command channel answers when it runs no command. */

export const UNTRUSTED_SENDER: AccountErrorRecord = {
  code: "invalid_request",
  message: "This request did not come from the Velmora window and was refused.",
  what_still_works: "Everything in the Velmora window.",
  what_is_blocked: "The request that was refused.",
  local_is_safe: true,
  next_action: "No action is needed.",
};
export const UNREADABLE_COMMAND: AccountErrorRecord = {
  code: "invalid_request",
  message: "Velmora could not understand that request.",
  what_still_works: "Everything else in the app.",
  what_is_blocked: "This one action.",
  local_is_safe: true,
  next_action: "Try again. If it keeps happening, reopen Velmora.",
};
export const LAYER_UNAVAILABLE: AccountErrorRecord = {
  code: "api_unavailable",
  message: "The account service did not start on this launch.",
  what_still_works: "Recording, the clip library, standard editing and exporting remain available.",
  what_is_blocked: "Signing in and cloud sync wait until the account service runs.",
  local_is_safe: true,
  next_action:
    "Quit and reopen Velmora. If it happens again, send a diagnostics report from Capture setup → Diagnostics.",
};
export const queueNotSaved = (reason: string): AccountErrorRecord => ({
  code: "internal",
  message: `Velmora could not save the upload queue: ${reason}`,
  what_still_works: LAYER_UNAVAILABLE.what_still_works,
  what_is_blocked: "Uploading clips to the cloud library.",
  local_is_safe: true,
  next_action:
    "Check that the disk is not full and that Velmora can write to its application support folder, then try again.",
});

/** What would have been done by the commands that are sent once, and by nothing again later. */
const SENT_ONCE: Partial<Record<AccountCommand["type"], string>> = {
  "account.cloud.enable": "Turning on cloud sync.",
  "account.profile.update": "Saving your profile.",
  "account.profile.avatar.set": "Changing your profile picture.",
  "account.profile.avatar.clear": "Removing your profile picture.",
  "developer.accounts.action": "What was to be done with the account.",
  "developer.email.send": "Sending the e-mail.",
};

/** The usual texts of a passing failure promise another try. */
export function withoutPromise(error: AccountErrorRecord, { type }: AccountCommand): AccountErrorRecord {
  const undone = isPassing(error) && SENT_ONCE[type];
  return undone ? { ...error, what_is_blocked: undone, next_action: "Do it again in a while." } : error;
}

/** What the page is told of the account while no account layer runs. */
export const emptySection = (): AccountSection => ({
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
    asks_anew: false,
    retention_ends_at: null,
    blocked_reason: "not_signed_in",
    sync_summary: NO_CLOUD_CLIPS,
  },
  last_error: LAYER_UNAVAILABLE,
  updated_at: new Date().toISOString(),
});
