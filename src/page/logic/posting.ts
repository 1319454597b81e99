import type { AccountSection } from "#contract/account/section.ts";

/** Whether an export can be published on the account's public page, and what is missing. */
export function postingAvailability(section: AccountSection | null): { available: boolean; reason?: string } {
  if (section?.cloud.sync_enabled !== true) {
    return {
      available: false,
      reason: "Turn cloud sync on in Settings to publish clips; the export itself still works.",
    };
  }
  if (!section.account.safe_profile?.username) {
    return {
      available: false,
      reason: "Choose a username in Settings before publishing; your page needs an address.",
    };
  }
  return { available: true };
}
