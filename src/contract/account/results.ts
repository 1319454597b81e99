/*
 * Describes the two kinds of message that reach the page: results, which answer a command, and
 * events, which come unasked. Both are unions told apart by `type`, built from the same views of
 * account, clip and error, so a view looks alike whichever way it arrives. They differ in layout:
 * a result has its fields beside `type`, an event has them under `payload`.
 */
import { z } from "zod";
import { clipId } from "./commands.ts";
import { desktopAccountErrorSchema } from "./errors.ts";
import { clipPostStatusViewSchema, postedClipViewSchema, profileViewSchema } from "./profile.ts";
import { accountSectionSchema, cloudClipSyncViewSchema, signInPromptSchema } from "./section.ts";
import { DEVELOPER_LIVE_STATES, developerLiveEventSchema, developerPayloadWithinLimit } from "./staff.ts";
import { tickerSearchResultsSchema } from "./tickers.ts";

/** What the core answers to account commands, and what it tells the page by itself. */

const signInPollStatusSchema = z.enum(["idle", "pending", "approved", "expired", "denied", "cancelled"]);
export type SignInPollStatus = z.infer<typeof signInPollStatusSchema>;

const result = <T extends string, F extends z.ZodRawShape>(type: T, fields: F) =>
  z.object({ type: z.literal(type), ...fields });
const account = accountSectionSchema;
/**
 * A bare set of fields and not a schema, so that the result can spread it beside `type` while the
 * event wraps it as a payload. `detail` may be null but not absent.
 */
const liveState = { state: z.enum(DEVELOPER_LIVE_STATES), detail: z.string().max(500).nullable() };

/**
 * Sign-in, cloud clip and error answers bring the account section along, so the page gets the
 * state that goes with the outcome in the same message. A staff payload may have any keys, but its
 * size is limited.
 */
export const accountResultSchema = z.discriminatedUnion("type", [
  result("state", { account }),
  result("sign-in", { prompt: signInPromptSchema, account }),
  result("sign-in-poll", { status: signInPollStatusSchema, account }),
  result("cloud-list", { clips: z.array(cloudClipSyncViewSchema) }),
  result("cloud-clip", { clip: cloudClipSyncViewSchema, account }),
  result("tickers", { results: tickerSearchResultsSchema }),
  result("profile", { profile: profileViewSchema }),
  result("profile-clip-status", { status: clipPostStatusViewSchema }),
  result("profile-clips", {
    clips: z.array(postedClipViewSchema),
    next_cursor: z.string().max(2000).nullable(),
  }),
  result("posted-clip", { clip: postedClipViewSchema, cloud: cloudClipSyncViewSchema }),
  result("unposted-clip", { clip_id: clipId, cloud: cloudClipSyncViewSchema }),
  result("opened", {
    target: z.enum(["dashboard", "support", "register", "password-reset", "sign-in", "profile", "clip"]),
    /** Never the whole address. */
    host: z.string(),
  }),
  result("developer-data", {
    payload: z.record(z.string(), z.unknown()).refine(developerPayloadWithinLimit),
  }),
  result("developer-live-state", liveState),
  result("error", { error: desktopAccountErrorSchema, account }),
]);
export type AccountResult = z.infer<typeof accountResultSchema>;

/**
 * "cloud-clip" names both a result and an event: the result has `clip` and `account`, while the
 * event's payload is the clip view itself. Code that handles both cannot go by `type` alone.
 */
const event = <T extends string, P extends z.ZodType>(type: T, payload: P) =>
  z.object({ type: z.literal(type), payload });

const accountEventSchema = z.discriminatedUnion("type", [
  event("account-state", account),
  event("cloud-clip", cloudClipSyncViewSchema),
  event(
    "account-notice",
    z.object({
      level: z.enum(["info", "success", "warning", "error"]),
      title: z.string().max(200),
      message: z.string().max(2000),
      error: desktopAccountErrorSchema.optional(),
    }),
  ),
  event("developer-live", developerLiveEventSchema),
  event("developer-live-state", z.object(liveState)),
]);
/**
 * Only this type is exported, not the schema behind it.
 */
export type AccountEvent = z.infer<typeof accountEventSchema>;
