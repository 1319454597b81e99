import type { AccountErrorRecord, DesktopAccountErrorCode } from "#contract/account/errors.ts";
import { SITE_HOST, STATUS_HOST } from "../environment.ts";

export type CustomerTexts = Pick<
  AccountErrorRecord,
  "message" | "what_is_blocked" | "next_action" | "what_still_works"
>;

const LOCAL_WORKS = "Recording, your clip library, editing and local exports keep working on this computer.";
const NOTHING_LOST = "Nothing on this computer is affected.";
const NOT_COMPLETED = "The request was not completed.";
const UNTIL_SIGN_IN = "Online features until you sign in again.";

const texts = (message: string, blocked: string, next: string, alsoWorks?: string): CustomerTexts => ({
  message,
  what_is_blocked: blocked,
  next_action: next,
  what_still_works: alsoWorks ? `${LOCAL_WORKS} ${alsoWorks}` : LOCAL_WORKS,
});

const UNAVAILABLE = texts(
  "Velmora's servers are temporarily unavailable.",
  "Online checks and uploads wait until the service is back.",
  `Nothing to do; Velmora keeps retrying. Check ${STATUS_HOST} if it persists.`,
);

/** For every code: what failed, what is blocked, what to do and what still works. */
export const COPY: Record<DesktopAccountErrorCode, CustomerTexts> = {
  network_error: texts(
    "Velmora could not reach its servers.",
    "Signing in and cloud uploads wait until the connection returns.",
    "Check your internet connection. Velmora retries on its own.",
  ),
  timeout: texts(
    "Velmora's servers took too long to answer.",
    NOT_COMPLETED,
    "Try again in a moment. Velmora retries safe requests on its own.",
  ),
  internet_unavailable: texts(
    "You appear to be offline.",
    "Sign-in and cloud uploads resume once this computer is back online.",
    "Reconnect to the internet.",
  ),
  api_unavailable: UNAVAILABLE,
  cloud_storage_unavailable: texts(
    "Cloud storage is temporarily unavailable.",
    "Uploads, until storage is back.",
    "Nothing to do; Velmora retries on its own.",
    NOTHING_LOST,
  ),
  upload_retryable: texts(
    "The upload did not finish.",
    "This clip's cloud copy until the retry succeeds.",
    "Velmora retries on its own; you can also retry from the clip.",
    NOTHING_LOST,
  ),
  conflict: texts(
    "The service refused because the state changed underneath the request.",
    NOT_COMPLETED,
    "Refresh and try again.",
  ),
  rate_limited: texts(
    "Too many requests in a short time.",
    "The request, briefly.",
    "Wait a moment and try again.",
  ),
  internal: texts(
    "Velmora's servers hit an unexpected problem.",
    NOT_COMPLETED,
    "Try again shortly. Contact support with the request ID if it persists.",
  ),
  idempotency_conflict: texts(
    "That request was already sent with different details.",
    "This one request was not completed.",
    "Velmora retries with a fresh key on its own; no action needed.",
  ),
  service_unavailable: UNAVAILABLE,
  aborted: texts(
    "The request was cancelled.",
    "The cancelled request.",
    "Start it again when you are ready.",
  ),
  invalid_response: texts(
    "Velmora's servers sent an answer this version of the app could not read.",
    NOT_COMPLETED,
    "Check for an app update, then try again.",
  ),
  unauthenticated: texts(
    "Your sign-in is no longer valid.",
    "Cloud sync waits until you sign in again.",
    "Sign in again.",
  ),
  not_signed_in: texts(
    "You are not signed in.",
    "Cloud sync waits until you sign in.",
    "Sign in to continue.",
  ),
  session_expired: texts("Your session expired.", UNTIL_SIGN_IN, "Sign in again."),
  invalid_credentials: texts(
    "Email or password is incorrect.",
    "Signing in.",
    "Check the address and password, then try again. Select “Forgot password?” to reset it.",
  ),
  sign_in_expired: texts(
    "The sign-in code expired before it was approved.",
    "Sign-in.",
    "Start sign-in again to get a new code.",
  ),
  sign_in_denied: texts(
    "The sign-in request was declined in the browser.",
    "Sign-in.",
    "Start sign-in again if that was a mistake.",
  ),
  sign_in_cancelled: texts("Sign-in was cancelled.", "Sign-in.", "Start sign-in again when you are ready."),
  sign_in_not_active: texts(
    "There is no sign-in code waiting to be approved.",
    "Reopening the sign-in page.",
    "Start sign-in again to get a new code.",
  ),
  token_invalid: texts(
    "This computer's sign-in was revoked. If you did not sign out elsewhere, change your password.",
    UNTIL_SIGN_IN,
    "Sign in again.",
  ),
  token_expired: texts("Your sign-in expired.", UNTIL_SIGN_IN, "Sign in again."),
  onboarding_ticket_invalid: texts(
    "The sign-up step expired.",
    "Finishing sign-up.",
    `Open ${SITE_HOST} and complete your profile there.`,
  ),
  reauthentication_required: texts(
    "This change needs you to sign in again first.",
    "The change you asked for.",
    "Sign in again, then retry.",
  ),
  email_unverified: texts(
    "Your email address is not verified yet.",
    "Your account's online features wait until the address is verified.",
    `Open the verification email, or resend it from ${SITE_HOST}.`,
  ),
  profile_incomplete: texts(
    "Your account profile is not complete yet.",
    "Your account's online features wait until the profile is complete.",
    `Open ${SITE_HOST} and complete your profile.`,
  ),
  forbidden: texts(
    "That action is not allowed for this account.",
    "The action you asked for.",
    "Contact support with the request ID if you believe this is wrong.",
  ),
  client_upgrade_required: texts(
    "This version of Velmora is too old to talk to the service.",
    "Sign-in and cloud sync wait until the app is updated.",
    "Update Velmora.",
  ),
  symbol_unsupported: texts(
    "Velmora has no market data for this symbol.",
    "Auto Edit cannot use price bars for this trade.",
    "Run Auto Edit anyway: it plans on the P&L the recording read instead.",
  ),
  market_data_unavailable: texts(
    "Market data is unavailable right now.",
    "Auto Edit cannot fetch price bars.",
    "Try again in a minute.",
  ),
  cloud_sync_consent_required: texts(
    "Cloud sync is off.",
    "Uploading clips.",
    "Turn on cloud sync in Settings → Account.",
  ),
  upload_paused: texts(
    "The upload is paused.",
    "This clip's upload until you resume it.",
    "Resume the upload from the clip.",
    NOTHING_LOST,
  ),
  upload_invalid: texts(
    "The service rejected this upload.",
    "This clip's cloud copy.",
    "Retry from the clip. Contact support with the request ID if it repeats.",
    NOTHING_LOST,
  ),
  upload_not_finalizable: texts(
    "The upload could not be verified as complete.",
    "This clip's cloud copy until it uploads again.",
    "Retry from the clip.",
    NOTHING_LOST,
  ),
  render_unavailable: texts(
    "Cloud rendering is not available right now.",
    "Cloud renders.",
    "Export locally, or try again later.",
    "Local exports are unaffected.",
  ),
  safe_storage_unavailable: texts(
    "This computer cannot store sign-in credentials securely, so Velmora keeps them only until you quit.",
    "Staying signed in across restarts.",
    "Sign in again after each launch, or unlock the system keychain and restart Velmora.",
    "Everything works while the app is open.",
  ),
  credentials_corrupt: texts(
    "The stored sign-in could not be read, so Velmora signed this computer out.",
    UNTIL_SIGN_IN,
    "Sign in again.",
    NOTHING_LOST,
  ),
  invalid_request: texts(
    "Velmora sent a request the service did not accept.",
    NOT_COMPLETED,
    "Try again. Contact support with the request ID if it repeats.",
  ),
  not_found: texts(
    "The service could not find what Velmora asked for.",
    NOT_COMPLETED,
    "Refresh and try again.",
  ),
  username_taken: texts("That username is taken.", "Saving that username.", "Choose another username."),
  profile_handle_required: texts(
    "Your profile needs a username before it can be public.",
    "Your profile page and posting clips to it.",
    "Choose a username on the Velmora website, then try again.",
  ),
  clip_not_exportable: texts(
    "That clip has nothing uploaded to your cloud library yet. Upload it, then post.",
    "Posting this clip to your profile.",
    "Export the clip and upload it to the cloud, then post it.",
  ),
  request_too_large: texts(
    "The request was larger than the service accepts.",
    NOT_COMPLETED,
    "Try again. Contact support with the request ID if it persists.",
  ),
  unsupported_media_type: texts(
    "Velmora sent the request in a format the service did not accept.",
    NOT_COMPLETED,
    "Update Velmora. Contact support with the request ID if it persists.",
  ),
};
