/*
 * Holds the filter fields, chips and label helpers that the tabs share, so that a filter or state
 * reads the same wherever it appears.
 */
import { CLIP_STATES } from "#contract/account/section.ts";
import { type AccountReference, PAID_PLANS, type Unchecked } from "#contract/account/staffAnswers.ts";
import { humanLabel, type Maybe, NOT_RECORDED } from "../formats.ts";
import { stateChip } from "../widgets/chip.tsx";
import { multiField, optionsOf, selectField, textField } from "../widgets/filterFields.tsx";

/** The fields, chips and labels that several tabs share. */

export const inWords = (...keys: string[]) => optionsOf(keys, humanLabel);

export const DIRECTIONS = inWords("long", "short", "unknown");

export const ACCOUNT_FIELD = textField("Account", "account", "id, email or @username");
export const APP_VERSION_FIELD = textField("App version", "app_version", "0.4.2");
/**
 * The keys are Node's process.platform values. Names such as macOS cannot be derived from them, so
 * they are written out.
 */
const PLATFORMS: Record<string, string> = { darwin: "macOS", win32: "Windows", linux: "Linux" };
export const PLATFORM_FIELD = selectField("Platform", "platform", PLATFORMS);
/**
 * Underscores become spaces, so local_only is offered as "local only".
 */
export const SYNC_STATE_FIELD = multiField(
  "Sync state",
  "sync_state",
  optionsOf(CLIP_STATES, (state) => state.replaceAll("_", " ")),
);
export const RETENTION_FIELD = multiField(
  "Retention",
  "retention_state",
  inWords("active", "pending_purge", "purged"),
);
export const STRIPE_STATUS_FIELD = multiField(
  "Stripe status",
  "stripe_status",
  inWords("active", "past_due", "incomplete", "incomplete_expired", "unpaid", "canceled", "paused", "none"),
);

export const planChip = stateChip({ info: Object.keys(PAID_PLANS) });
export const dunningChip = stateChip({ destructive: ["blocked"], warning: ["grace", "action_required"] });
/**
 * States not listed take the info tone, and String leaves the text as stored, underscores
 * included.
 */
export const syncStateChip = stateChip(
  {
    success: ["ready"],
    destructive: ["error"],
    neutral: ["deleted", "deletion_pending"],
    outline: ["local_only"],
  },
  { otherwise: "info", label: String },
);

export const accountLabel = (account: Maybe<Unchecked<AccountReference>>): string =>
  account?.email ?? (account?.username ? `@${account.username}` : (account?.id ?? NOT_RECORDED));
