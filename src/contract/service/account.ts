import { z } from "zod";
import { safeProfileSchema } from "../account/section.ts";

/** What the service answers about sign-ins and accounts; an answer may carry more than is named here. */

/** Bounded, so that the moment which lies so many seconds ahead is still a valid date. */
const seconds = z.number().min(0).max(1e10);
const text = z.string().min(1);

export const tokenAnswerSchema = z.object({
  client_type: z.literal("desktop"),
  access_token: text,
  refresh_token: text,
  expires_in: seconds,
  refresh_expires_in: seconds.nullish(),
  session_id: z.string().nullish(),
});
export type TokenAnswer = z.infer<typeof tokenAnswerSchema>;

export const deviceStartAnswerSchema = z.object({
  device_code: text,
  user_code: text.max(32),
  verification_uri: z.string(),
  verification_uri_complete: z.string(),
  expires_in: seconds,
  interval: seconds,
});
export type DeviceStartAnswer = z.infer<typeof deviceStartAnswerSchema>;

const name = z.string().nullable().default(null);

export const meSchema = z.object({
  account: z.object({
    id: text,
    email: z.string(),
    email_verified: z.boolean(),
    /** True only when the service says exactly that. */
    developer: z.boolean().catch(false),
    username: name,
    first_name: name,
    last_name: name,
    status: safeProfileSchema.shape.account_status,
  }),
  onboarding: z.object({ state: safeProfileSchema.shape.onboarding_state }),
  cloud: z.object({ sync_enabled: z.boolean(), retention_ends_at: text.max(64).nullable().default(null) }),
});
export type Me = z.infer<typeof meSchema>;

export const creatorProfileSchema = z.object({
  /** Null until the account has a username. */
  handle: z.string().nullish(),
  display_name: z.string().nullish(),
  bio: z.string().nullish(),
  avatar_url: z.string().nullish(),
  theme: z.object({ accent: z.unknown().optional() }).nullish(),
  links: z.unknown().optional(),
  socials: z.record(z.string(), z.unknown()).nullish(),
  posted_count: z.number().nullish(),
  total_views: z.number().nullish(),
  public_url: z.string().nullish(),
  updated_at: text,
});
export type CreatorProfile = z.infer<typeof creatorProfileSchema>;

export const ACTIVITY_TYPES = ["trade_started", "trade_exited", "level_changed", "exported_clip"] as const;

/** Something a trader did, as the service is told of it. */
export const activityEventSchema = z.looseObject({
  event_id: z.string(),
  type: z.enum(ACTIVITY_TYPES),
  clip_id: z.string(),
  trade: z.record(z.string(), z.unknown()),
  /** The service takes the event only from this account. */
  expected_account_id: z.string(),
});
export type ActivityEvent = z.infer<typeof activityEventSchema>;

/** A bar may lack any figure; the planner passes over those that are not finite. */
const figure = z.number().catch(Number.NaN);

export const marketBarsSchema = z.looseObject({
  symbol: z.string(),
  /** May list several contracts, parted by commas. */
  ticker: z.string(),
  timespan: z.enum(["second", "minute"]),
  kind: z.string(),
  bars: z.array(
    z.looseObject({
      /** Start of the bar, epoch milliseconds. */
      t: figure,
      o: figure,
      h: figure,
      l: figure,
      c: figure,
      v: z.number().optional().catch(undefined),
    }),
  ),
});
export type MarketBars = z.infer<typeof marketBarsSchema>;
