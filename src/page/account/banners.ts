/*
 * Turns the account's state into the list of banners to show. Each condition is tested by itself,
 * so several banners can stand at once, and the order of the tests is the order of the list. The
 * function reads nothing but its input and changes nothing outside. A banner's button is given as
 * a label and a kind, not as a handler, so whoever shows it has to carry the kind out.
 */
import { blockedLabel, HARD_BLOCKS } from "../logic/cloudStateTexts.ts";
import type { AccountStoreState } from "../store/index.ts";

export type BannerActionKind = "sign-in" | "open-support" | "resume-uploads" | "turn-on-sync";

export interface AccountBanner {
  id: string;
  level: "info" | "warning" | "error";
  title: string;
  whatStillWorks: string;
  whatIsBlocked: string;
  localIsSafe: boolean;
  nextAction: string;
  requestId?: string;
  action?: { label: string; kind: BannerActionKind };
}

/**
 * Promised by each banner except the last one, which takes its wording from the error.
 */
const LOCAL_SAFE = "Recording, the clip library, standard editing and local exports keep working.";

export interface BannerInput
  extends Pick<AccountStoreState, "section" | "online" | "lastError" | "consentDeclined"> {
  unavailableReason: string | null;
}

/** Everything about the account that the user should know now. What affects the most comes first. */
export function accountBanners({
  section,
  unavailableReason,
  online,
  lastError,
  consentDeclined,
}: BannerInput): AccountBanner[] {
  const banners: AccountBanner[] = [];
  const local = { whatStillWorks: LOCAL_SAFE, localIsSafe: true };
  if (!online) {
    banners.push({
      ...local,
      id: "internet_unavailable",
      level: "warning",
      title: "No internet connection",
      whatIsBlocked: "Signing in and cloud uploads are paused until the connection returns.",
      nextAction: "Reconnect when you can. Velmora retries on its own; nothing needs to be done here.",
    });
  }
  if (unavailableReason) {
    banners.push({
      ...local,
      id: "api_unavailable",
      level: "warning",
      title: "Account service unavailable",
      whatIsBlocked: "Cloud sync information cannot be shown.",
      nextAction: unavailableReason,
    });
  }
  // The account or the session may be the one that expired. Unlike in appGate, a reason on the
  // account does not count here.
  if (section?.account.status === "expired" || section?.session.state === "expired") {
    banners.push({
      ...local,
      id: "session_expired",
      level: "error",
      title: "Your sign-in has expired",
      whatIsBlocked: "The cloud library is out of reach until you sign in again.",
      nextAction: "Sign in again.",
      action: { label: "Sign in", kind: "sign-in" },
    });
  }
  // Once the user has declined, this stays away although asks_anew is still set.
  if (section?.cloud.asks_anew && !consentDeclined) {
    banners.push({
      ...local,
      id: "consent_needed",
      level: "info",
      title: "Cloud sync is off on this computer",
      whatIsBlocked:
        "It was switched off on another computer, or these settings come from there or from a backup. The clips of this one wait for your consent.",
      nextAction: "Turn it on here, too, or leave the clips on this computer.",
      action: { label: "Turn on cloud sync", kind: "turn-on-sync" },
    });
  }
  // Paused clips count only while sync is on: with 4 paused and sync off this is 0 and no banner
  // appears. A missing section gives 0 too.
  const paused = section?.cloud.sync_enabled ? section.cloud.sync_summary.paused : 0;
  if (paused > 0) {
    banners.push({
      ...local,
      id: "upload_paused",
      level: "info",
      title: "Uploads are paused",
      whatIsBlocked: `${paused} clip(s) are waiting to upload.`,
      nextAction: "Resume them from the clip library when you are ready.",
      action: { label: "Resume uploads", kind: "resume-uploads" },
    });
  }
  const blocked = section?.cloud.blocked_reason;
  // Blocks outside HARD_BLOCKS raise no banner here.
  if (blocked && HARD_BLOCKS.includes(blocked)) {
    banners.push({
      ...local,
      id: "cloud_storage_unavailable",
      level: "warning",
      title: "Your cloud library is not accepting uploads",
      whatIsBlocked: "New uploads to the cloud library.",
      nextAction: blockedLabel(blocked),
    });
  }
  // The store's error hides the section's, so there is at most one error banner.
  const error = lastError ?? section?.last_error;
  // The code becomes part of the id, so different errors give different banners. Spreading an
  // empty request id adds no key, which leaves requestId out altogether.
  if (error) {
    banners.push({
      id: `error_${error.code}`,
      level: "error",
      title: error.message,
      whatStillWorks: error.what_still_works,
      whatIsBlocked: error.what_is_blocked,
      localIsSafe: error.local_is_safe,
      nextAction: error.next_action,
      ...(error.request_id && { requestId: error.request_id }),
      action: { label: "Contact support", kind: "open-support" },
    });
  }
  return banners;
}
