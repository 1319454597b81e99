/*
 * Describes, as zod schemas, what a clip, its upload and download, its editable project and its
 * metadata must look like on arrival. Creating and updating share the trade facts: the one adds
 * required fields, the other makes everything optional. Strict objects refuse keys they don't
 * name, while the loose ones let extra keys through. The list of inputs serves both the project
 * here and the orders for renders.
 */
import { z } from "zod";
import { OBJECT_KINDS } from "#contract/service/clips.ts";

const time = z.iso.datetime({ offset: true });
/**
 * Lower case only: storage writes its digests as lower-case hex, and the two are compared as plain
 * text.
 */
const sha256 = z.string().regex(/^[0-9a-f]{64}$/);
const tradeFacts = z.strictObject({
  symbol: z.string().min(1).max(32).nullable(),
  direction: z.enum(["long", "short", "unknown"]),
  opened_at: time.nullable(),
  closed_at: time.nullable(),
  pnl: z.strictObject({
    amount: z.number().nullable(),
    unit: z.enum(["currency", "ticks", "points", "percent", "unknown"]),
    currency: z.string().length(3).nullable(),
    proven: z.boolean(),
  }),
});
export const createClipSchema = tradeFacts.extend({
  id: z.string().min(1).max(100),
  origin: z.string(),
  origin_version: z.string(),
  captured_at: time,
  duration_ms: z.int().min(0).nullable(),
  width: z.int().nullable(),
  height: z.int().nullable(),
  codec: z.string().nullable(),
  tags: z.array(z.string()),
  edit_spec_version: z.null(),
});
/**
 * `partial` comes last, so `if_updated_at` is optional as well and an empty object passes. It is
 * shallow: a `pnl` that is sent still needs all of its keys.
 */
export const updateSchema = tradeFacts.extend({ if_updated_at: z.string() }).partial();
export const uploadSchema = z.strictObject({
  object_kind: z.enum(OBJECT_KINDS),
  content_type: z.string().regex(/^(video|image)\//),
  size: z.int().positive(),
  export_profile: z.literal("desktop_custom").optional(),
});
export const finalizeSchema = z.strictObject({
  size: z.int(),
  checksum_sha256: sha256,
  content_type: z.string(),
});
export const downloadSchema = z.strictObject({
  object_kind: z.enum(OBJECT_KINDS),
  disposition: z.literal("attachment"),
});
export const inputsSchema = z
  .array(
    z.strictObject({
      id: z.string().regex(/^[\w-]{1,80}$/),
      role: z.string(),
      bytes: z.int(),
      sha256,
      content_type: z.string(),
    }),
  )
  .min(1)
  .max(500);
export const projectSchema = z.strictObject({
  recipe_version: z.literal(1),
  recipe: z.looseObject({ clip: z.looseObject({}) }),
  inputs: inputsSchema,
  source_checksum_sha256: sha256,
  camera_checksum_sha256: sha256.optional(),
  expected_revision: z.int().min(0),
});
export const metadataSchema = z.strictObject({
  observed: z.looseObject({}),
  events: z.array(z.looseObject({ label: z.string().max(120), at_seconds: z.number().min(0) })).max(500),
  captured_with: z.string(),
});
/**
 * Query values arrive as text, so "50" is read as 50, and a missing limit becomes 24. Unknown keys
 * are dropped here, not refused.
 */
export const pageSchema = z.object({
  limit: z.coerce.number().min(1).max(100).default(24),
  cursor: z.coerce.number().optional(),
});
