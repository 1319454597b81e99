import type { ZodError } from "zod";
import { CARRIED_FIELDS } from "#contract/editFingerprint.ts";
import { canonicalJson } from "#model/canonicalJson.ts";
import type { ClipRecord, ClipTemplate } from "#model/clip.ts";
import { planOutputSeconds } from "#model/editing/outputTime.ts";
import { normalizeExportSettings } from "#model/exporting/exportSettings.ts";
import { isRecord } from "#model/isRecord.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { EM_DASH } from "#model/tradeFigures.ts";
import { knownTicker } from "#model/trades.ts";
import { portableEdit } from "./placedBoxes.ts";
import {
  CLOUD_CLIP_FIELDS,
  CLOUD_INPUT_REF,
  CLOUD_MAX_EDIT_SEGMENTS,
  CLOUD_MAX_LIST_ENTRIES,
  CLOUD_MAX_SOURCE_DURATION_SECONDS,
  CLOUD_MAX_TEXT_LENGTH,
  type CloudRenderRecipe,
  type PortableClip,
  recipeSchema,
  SOURCE_TOO_LONG,
} from "./recipeSchema.ts";

const CLOUD_MAX_RECIPE_BYTES = 512 * 1024;
const CLOUD_MAX_OUTPUT_DURATION_SECONDS = 3600;
const MAX_DEPTH = 14;
const MAX_MAGNITUDE = 1e15;
const LOCATION_NAME = /(path|directory|url|uri)$/i;
const FORBIDDEN_NAMES = ["__proto__", "prototype", "constructor"];

/** A clip's editable project, of any length. */
export function parseCloudProjectRecipe(value: unknown): CloudRenderRecipe {
  if (Buffer.byteLength(JSON.stringify(value) ?? "") > CLOUD_MAX_RECIPE_BYTES)
    throw new Error("Cloud render recipe exceeds 512 KiB");
  inspect(value);
  const { data: recipe, error: faults } = recipeSchema.safeParse(value);
  if (!recipe) throw new Error(whyUnfit(faults), { cause: faults });
  const edit = activeEdit(recipe);
  edit.estimatedDurationSeconds = planOutputSeconds(edit.segments);
  return recipe;
}

/** A recipe that the cloud will render. */
export function parseCloudRenderRecipe(value: unknown): CloudRenderRecipe {
  const recipe = parseCloudProjectRecipe(value);
  if (activeEdit(recipe).estimatedDurationSeconds > CLOUD_MAX_OUTPUT_DURATION_SECONDS + 1e-6)
    throw new Error("The edited video is longer than the 1-hour cloud export limit");
  return recipe;
}

/** In words for the user, who reads them where an export fails. */
function whyUnfit({ issues }: ZodError): string {
  const exceeds = (limit: number) =>
    issues.some((issue) => issue.code === "too_big" && issue.maximum === limit);
  if (exceeds(CLOUD_MAX_SOURCE_DURATION_SECONDS)) return SOURCE_TOO_LONG;
  if (exceeds(CLOUD_MAX_EDIT_SEGMENTS))
    return `This edit has more than ${CLOUD_MAX_EDIT_SEGMENTS} segments, which the cloud cannot take`;
  return "This export contains unsupported edit or source settings";
}

function activeEdit({ clip }: CloudRenderRecipe) {
  const edit = clip.userEdit ?? clip.autoEdit;
  if (!edit) throw new Error("Cloud rendering requires an edit plan");
  return edit;
}

/** Bounds what the schema lets through unread, and keeps every location out. */
function inspect(value: unknown, depth = 0, name = ""): void {
  if (depth > MAX_DEPTH) throw new Error("Cloud render recipe is too deeply nested");
  if (typeof value === "number") {
    if (!(Math.abs(value) <= MAX_MAGNITUDE)) throw new Error("Cloud render recipe has an invalid number");
  } else if (typeof value === "string") {
    if (value.length > CLOUD_MAX_TEXT_LENGTH || value.includes("\0"))
      throw new Error("Cloud render text exceeds its limit");
    if (LOCATION_NAME.test(name) && value !== "" && !CLOUD_INPUT_REF.test(value))
      throw new Error("Cloud render recipes must use input IDs, never filesystem paths or URLs");
  } else if (Array.isArray(value)) {
    if (value.length > CLOUD_MAX_LIST_ENTRIES) throw new Error("Cloud render recipe has too many entries");
    for (const entry of value) inspect(entry, depth + 1);
  } else if (isRecord(value)) {
    for (const [key, member] of Object.entries(value)) {
      if (FORBIDDEN_NAMES.includes(key)) throw new Error("Invalid cloud recipe property");
      inspect(member, depth + 1, key);
    }
  }
}

/** What a recipe's clip says of its recordings. */
export type RecordedMedia = Pick<
  PortableClip,
  "segments" | "rawPath" | "webcamPath" | "durationSeconds" | "hasGaps"
>;

export const recordedMediaOf = (clip: RecordedMedia): RecordedMedia => ({
  segments: clip.segments,
  rawPath: clip.rawPath,
  webcamPath: clip.webcamPath,
  durationSeconds: clip.durationSeconds,
  hasGaps: clip.hasGaps,
});

/** The clip without its media, for an export in this design; the caller fills in input references. */
export function portableClipMetadata(
  clip: ClipRecord,
  template: ClipTemplate,
  layout?: ClipLayout,
): PortableClip {
  const { durationSeconds, merge, pnlTimeline = [] } = clip;
  // A merged clip has the profit readings of all its trades, which may be more than a recipe may hold. Then some are
  // left out, but never the last, which tells the result.
  const isLong = pnlTimeline.length > CLOUD_MAX_LIST_ENTRIES;
  const readingStep = isLong ? Math.ceil(pnlTimeline.length / (CLOUD_MAX_LIST_ENTRIES - 1)) : 1;
  const wholeRecording: PortableClip["autoEdit"] = {
    sourceDurationSeconds: durationSeconds,
    estimatedDurationSeconds: durationSeconds,
    segments: [{ start: 0, end: durationSeconds, speed: 1, kind: "context" }],
  };
  const portable: PortableClip = {
    ...clip,
    // The service may draw it, and knows no word for an unknown ticker.
    symbol: knownTicker(clip) || EM_DASH,
    segments: [],
    rawPath: undefined,
    webcamPath: undefined,
    template,
    status: "raw",
    pnlTimeline: clip.pnlTimeline?.filter(
      (reading, index) => index % readingStep === 0 || reading === pnlTimeline.at(-1),
    ),
    autoEdit: clip.autoEdit ?? (clip.userEdit ? undefined : wholeRecording),
    userEdit: portableEdit(clip, template, layout),
  };
  // The warnings may name folders of this computer.
  const carried = { ...clip, merge: merge && { ...merge, warnings: undefined } };
  for (const field of CARRIED_FIELDS)
    if (portable.autoEdit && carried[field] !== undefined)
      portable.autoEdit = { ...portable.autoEdit, [field]: carried[field] };
  const present = CLOUD_CLIP_FIELDS.filter((field) => portable[field] !== undefined);
  return Object.fromEntries(present.map((field) => [field, portable[field]])) as PortableClip;
}

/**
 * A text that is equal for layouts that look the same. Their ids and times differ from computer to computer, and do not
 * count.
 */
export function designOf(layout: NonNullable<CloudRenderRecipe["layout"]>): string {
  return canonicalJson({ ...layout, id: undefined, createdAt: undefined, updatedAt: undefined });
}

/** Complete export settings without what only concerns this computer. */
export function portableSettings(settings: unknown): CloudRenderRecipe["settings"] {
  return { ...normalizeExportSettings(settings), revealWhenDone: false, postToProfile: false };
}
