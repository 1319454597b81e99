/*
 * Checks what the page asks for before it is treated as a command. The `type` selects one member
 * of a union, and that member's fields are then tested for shape, length and range. Small builders
 * produce the members, and the exported types are inferred from the union, so an added entry
 * reaches `AccountCommand` without a second edit. Clip and record ids and mail addresses are
 * tested for length alone; whether they name something real is not settled here.
 */
import { z } from "zod";
import { broadcastDocumentSchema } from "./broadcast.ts";
import { profileSettingsPatchSchema } from "./profile.ts";
import {
  auditReason,
  DEVELOPER_LIVE_STREAMS,
  developerAccountActionSchema,
  developerListFields,
  developerOverviewFields,
  developerText,
} from "./staff.ts";
import { tickerAssetClassSchema } from "./tickers.ts";

/** Everything the page may ask of the account layer. No command names an address to open or a file to read. */

export const IPC_ACCOUNT = {
  command: "velmora:account:v1:command",
  event: "velmora:account:v1:event",
} as const;

/**
 * The answers in `results.ts` use this same rule, so a change here affects both directions.
 */
export const clipId = z.string().min(1).max(200);

/**
 * The generic `T` keeps the exact name, such as "account.logout", instead of widening it to
 * string; the union and `DeveloperCommand` both depend on that. Keys not listed in `fields` are
 * dropped from the parsed value. `fields` is spread last, so an entry called `type` in it would
 * replace the literal.
 */
const command = <T extends string, F extends z.ZodRawShape>(type: T, fields: F) =>
  z.object({ type: z.literal(type), ...fields });
const plain = <T extends string>(type: T) => command(type, {});
/**
 * `aboutClip("account.cloud.pause")` accepts that type with a `clip_id` of 1 to 200 characters and
 * refuses it without one.
 */
const aboutClip = <T extends string>(type: T) => command(type, { clip_id: clipId });

/**
 * Used for accounts, errors and broadcasts in the staff commands. The bounds equal those of
 * `clipId`, but the two can change separately.
 */
const recordId = z.string().min(1).max(200);
/**
 * No "@" is required and nothing is trimmed, so code that receives the value cannot rely on its
 * form.
 */
const mailAddress = z.string().min(1).max(320);

/**
 * An unknown type is refused outright, and each type may stand in only one member. Optional fields
 * have no defaults, so an absent one stays undefined and can be told from false or an empty
 * string. Cloud preferences need their refinement because both fields are optional and a bare
 * command would otherwise pass. An avatar of 3,000,000 Base64 characters is at most 2,250,000
 * bytes, as four characters carry three. Preview and send share one document schema, so both apply
 * the same limits to a message.
 */
export const accountCommandSchema = z.discriminatedUnion("type", [
  plain("account.get-state"),
  plain("account.sign-in.start"),
  plain("account.sign-in.poll"),
  plain("account.sign-in.cancel"),
  command("account.sign-in.password", { email: mailAddress, password: z.string().min(1).max(1024) }),
  plain("account.sign-in.open-browser"),
  plain("account.logout"),

  command("account.cloud.enable", {
    copy_version: z.int().min(1),
    media_tracks_enabled: z.boolean(),
    auto_upload: z.boolean(),
    upload_existing: z.boolean(),
  }),
  plain("account.cloud.disable"),
  command("account.cloud.preferences", {
    media_tracks_enabled: z.boolean().optional(),
    auto_upload: z.boolean().optional(),
  }).refine(
    (choices) => choices.media_tracks_enabled !== undefined || choices.auto_upload !== undefined,
    "Name at least one cloud sync preference to change.",
  ),
  plain("account.cloud.list"),
  command("account.cloud.upload", {
    clip_id: clipId,
    include_media_tracks: z.boolean().optional(),
    /** Absent: the consent alone decides. */
    source: z.enum(["raw", "export"]).optional(),
    /** Absent: an earlier wish to post the clip stays. */
    post_when_synced: z.boolean().optional(),
  }),
  aboutClip("account.cloud.pause"),
  aboutClip("account.cloud.resume"),
  aboutClip("account.cloud.retry"),
  aboutClip("account.cloud.remove-from-queue"),
  aboutClip("account.cloud.delete-cloud-copy"),

  /** An absent `q` lists the class's own catalogue; an empty one searches. */
  command("tickers.search", {
    asset_class: tickerAssetClassSchema,
    q: z.string().max(32).optional(),
    limit: z.int().min(1).max(25).optional(),
  }),

  plain("account.profile.get"),
  command("account.profile.update", { settings: profileSettingsPatchSchema }),
  command("account.profile.avatar.set", {
    /** Base64. */
    bytes: z.string().min(1).max(3_000_000),
    content_type: z.enum(["image/jpeg", "image/png", "image/webp"]),
  }),
  plain("account.profile.avatar.clear"),
  aboutClip("account.profile.clip-status"),
  command("account.profile.clips", { cursor: z.string().max(2000).optional() }),
  aboutClip("account.profile.post"),
  aboutClip("account.profile.unpost"),
  /** Withdraws a post that has not been made yet. An earlier post of the clip stays. */
  aboutClip("account.profile.call-off"),
  command("account.open", { target: z.enum(["dashboard", "support", "register", "password-reset"]) }),
  command("account.profile.open", {
    target: z.enum(["profile", "clip"]),
    /** The post's public id, for "clip". */
    clip_id: clipId.optional(),
  }),

  plain("developer.overview"),
  command("developer.accounts.list", developerListFields),
  command("developer.accounts.overview", developerOverviewFields),
  command("developer.accounts.get", { account_id: recordId }),
  command("developer.accounts.action", { account_id: recordId, request: developerAccountActionSchema }),
  command("developer.revenue.overview", developerOverviewFields),
  command("developer.revenue.invoices", developerListFields),
  command("developer.revenue.ledger", developerListFields),
  command("developer.revenue.subscriptions", developerListFields),
  command("developer.clips.overview", developerOverviewFields),
  command("developer.clips.list", developerListFields),
  command("developer.storage.overview", developerOverviewFields),
  command("developer.storage.accounts", developerListFields),
  command("developer.storage.objects", developerListFields),
  command("developer.events.list", developerListFields),
  command("developer.events.overview", developerOverviewFields),
  command("developer.errors.list", developerListFields),
  command("developer.errors.overview", developerOverviewFields),
  command("developer.errors.get", { error_id: recordId }),
  command("developer.utm.list", developerListFields),
  command("developer.utm.overview", developerOverviewFields),
  command("developer.live.subscribe", { streams: z.array(z.enum(DEVELOPER_LIVE_STREAMS)).min(1).max(6) }),
  plain("developer.live.unsubscribe"),
  command("developer.email.resolve", { entries: z.array(mailAddress).min(1).max(2000) }),
  command("developer.email.preview", { document: broadcastDocumentSchema }),
  command("developer.email.send", {
    document: broadcastDocumentSchema,
    recipients: z.array(mailAddress).min(1).max(2000),
    /** The only addressee is the signed-in staff member. */
    test_only: z.boolean(),
    reason: auditReason,
    ticket_id: developerText.optional(),
  }),
  command("developer.email.list", {
    cursor: z.string().max(512).optional(),
    limit: z.int().min(1).max(200).optional(),
  }),
  command("developer.email.get", { broadcast_id: recordId }),
]);
export type AccountCommand = z.infer<typeof accountCommandSchema>;
/**
 * Membership follows from the name alone: "developer.email.get" matches the pattern and
 * "account.open" does not. A staff command named without the prefix would be missing from this
 * type.
 */
export type DeveloperCommand = Extract<AccountCommand, { type: `developer.${string}` }>;
