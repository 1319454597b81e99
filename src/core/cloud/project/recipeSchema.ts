import { z } from "zod";
import type { CARRIED_FIELDS } from "#contract/editFingerprint.ts";
import { pnlUnitSchema, sideSchema, templateSchema } from "#model/clip.ts";
import { editSegmentSchema } from "#model/editing/editSegments.ts";
import { exportChoicesSchema } from "#model/exporting/exportSettings.ts";
import { boundedRectSchema } from "#model/geometry.ts";
import { layoutSchema } from "#model/layouts/layout.ts";
import type { DrawnFacts } from "#model/trades.ts";

/** One export, described without anything of this computer: media is named by "input:<id>". Other builds read it. */

export const CLOUD_MAX_SOURCE_DURATION_SECONDS = 86_400;
export const CLOUD_MAX_LIST_ENTRIES = 5000;
export const CLOUD_MAX_TEXT_LENGTH = 4096;
export const CLOUD_MAX_INPUTS = 500;
export const CLOUD_MAX_EDIT_SEGMENTS = 256;
export const CLOUD_INPUT_ID = /^[A-Za-z0-9_-]{1,80}$/;
export const CLOUD_INPUT_REF = /^input:([A-Za-z0-9_-]{1,80})$/;
export const SOURCE_TOO_LONG = "Source recordings longer than 24 hours require local export";

const sourceSeconds = z.number().min(0).max(CLOUD_MAX_SOURCE_DURATION_SECONDS, SOURCE_TOO_LONG);
const sourceLength = sourceSeconds.positive();
const inputReference = z.string().regex(CLOUD_INPUT_REF);
const shortText = z.string().max(64);
const anyList = z.array(z.unknown()).max(CLOUD_MAX_LIST_ENTRIES);
const pixels = z.int().min(2).max(8192);

const mediaSegment = z
  .object({
    path: inputReference,
    initializationPath: inputReference,
    startedAt: z.number().min(0),
    endedAt: z.number().min(0),
    durationSeconds: sourceLength,
  })
  .refine(({ startedAt, endedAt }) => endedAt > startedAt, "Media segments must have a positive duration");

const editSegment = editSegmentSchema
  .extend({ start: sourceSeconds, end: sourceSeconds, speed: z.number().min(0.05).max(256) })
  .refine(({ start, end }) => end > start, "Edit segments must have a positive duration");

/** Loose: a user's edit brings its overlays, tracks and elements along. */
const editPlan = z.looseObject({
  sourceDurationSeconds: sourceLength,
  estimatedDurationSeconds: z.number().positive(),
  segments: z.array(editSegment).min(1).max(CLOUD_MAX_EDIT_SEGMENTS),
});

const clipFields = {
  id: z.string().min(1).max(100),
  symbol: z.string().min(1).max(80),
  side: sideSchema,
  quantity: z.number().min(0).max(1e12),
  pnl: z.number().optional(),
  pnlUnit: pnlUnitSchema.optional(),
  openedAt: shortText,
  closedAt: shortText,
  durationSeconds: sourceLength,
  segments: z.array(mediaSegment).max(CLOUD_MAX_INPUTS),
  hasGaps: z.boolean(),
  detectedEntryPrice: z.number().optional(),
  detectedExitPrice: z.number().optional(),
  takeProfit: z.unknown().optional(),
  stopLoss: z.unknown().optional(),
  levels: z.unknown().optional(),
  pnlTimeline: anyList.optional(),
  levelTimeline: anyList.optional(),
  webcamPath: inputReference.optional(),
  rawPath: inputReference.optional(),
  region: boundedRectSchema.optional(),
  recordedSize: z.object({ width: pixels, height: pixels }).optional(),
  webcamHasAudio: z.boolean().optional(),
  webcamOffsetSeconds: z
    .number()
    .min(-CLOUD_MAX_SOURCE_DURATION_SECONDS)
    .max(CLOUD_MAX_SOURCE_DURATION_SECONDS)
    .optional(),
  template: templateSchema,
  markers: anyList,
  autoEdit: editPlan.optional(),
  userEdit: editPlan.optional(),
  status: z.enum(["raw", "ready", "rendering", "failed"]),
} satisfies Record<string, z.ZodType> &
  Record<Exclude<keyof DrawnFacts, (typeof CARRIED_FIELDS)[number]>, z.ZodType>;

/** The only fields of a clip record that ever travel. */
export const CLOUD_CLIP_FIELDS = Object.keys(clipFields) as (keyof typeof clipFields)[];

const portableClip = z
  .strictObject(clipFields)
  .refine(
    ({ segments, rawPath }) => segments.length > 0 || rawPath !== undefined,
    "A recording needs fragments or a full source file",
  );
export type PortableClip = z.infer<typeof portableClip>;

export const recipeSchema = z.strictObject({
  /** False when this computer has a playable preview and needs none from the service. */
  generatePreview: z.boolean().optional(),
  clip: portableClip,
  template: templateSchema,
  layout: layoutSchema.optional(),
  settings: exportChoicesSchema,
});
export type CloudRenderRecipe = z.infer<typeof recipeSchema>;
