import { z } from "zod";

/** What the user chooses about an export, and the fixed tables behind the choices. */

/** The short side of the exported picture in pixels, smallest first. */
export const EXPORT_RESOLUTIONS = [1080, 1440, 2160] as const;
export type ExportResolution = (typeof EXPORT_RESOLUTIONS)[number];

export const EXPORT_RESOLUTION_LABELS: Readonly<Record<ExportResolution, string>> = {
  1080: "1080p",
  1440: "1440p",
  2160: "2160p (4K)",
};

export const EXPORT_QUALITIES = ["fast", "balanced", "high"] as const;
export const exportQualitySchema = z.enum(EXPORT_QUALITIES);
export type ExportQuality = z.infer<typeof exportQualitySchema>;

export interface ExportQualityProfile {
  id: ExportQuality;
  label: string;
  description: string;
  x264Preset: string;
  /** Constant rate factor: lower is better and larger. */
  crf: number;
  audioBitrate: string;
  /** Encode time relative to the balanced profile. */
  relativeEncodeCost: number;
  /** Expected video bit rate of one megapixel at 60 frames per second. */
  estimatedMegabitsPerSecondAtOneMegapixel: number;
}

export const EXPORT_QUALITY_PROFILES: Readonly<Record<ExportQuality, ExportQualityProfile>> = {
  fast: {
    id: "fast",
    label: "Fast",
    description: "Smallest file, quickest encode. Good for sharing in chat.",
    x264Preset: "veryfast",
    crf: 26,
    audioBitrate: "128k",
    relativeEncodeCost: 0.84,
    estimatedMegabitsPerSecondAtOneMegapixel: 0.26,
  },
  balanced: {
    id: "balanced",
    label: "Balanced",
    description: "Velmora's standard export. Posts well anywhere.",
    x264Preset: "veryfast",
    crf: 20,
    audioBitrate: "192k",
    relativeEncodeCost: 1,
    estimatedMegabitsPerSecondAtOneMegapixel: 0.4,
  },
  high: {
    id: "high",
    label: "High",
    description: "Most detail, noticeably slower to encode and a larger file.",
    x264Preset: "slow",
    crf: 18,
    audioBitrate: "256k",
    relativeEncodeCost: 1.63,
    estimatedMegabitsPerSecondAtOneMegapixel: 0.47,
  },
};

export function qualityProfile(quality: ExportQuality): ExportQualityProfile {
  const profile = EXPORT_QUALITY_PROFILES[quality];
  if (!profile) throw new RangeError(`Unsupported export quality: ${quality}`);
  return profile;
}

export const EXPORT_FRAME_RATES = ["source", 60, 30] as const;
export const exportFrameRateSchema = z.literal(EXPORT_FRAME_RATES);
export type ExportFrameRate = z.infer<typeof exportFrameRateSchema>;

export const exportChoicesSchema = z.strictObject({
  /** Absent: no explicit choice; the cloud-rendering setting decides. */
  exportMode: z.enum(["cloud", "local"]).optional(),
  resolution: z.literal(EXPORT_RESOLUTIONS),
  quality: exportQualitySchema,
  frameRate: exportFrameRateSchema,
  includeCameraAudio: z.boolean(),
  allowUpscale: z.boolean(),
  revealWhenDone: z.boolean(),
  postToProfile: z.boolean(),
});
export type ExportSettings = z.infer<typeof exportChoicesSchema>;

export const DEFAULT_EXPORT_SETTINGS: Readonly<ExportSettings> = {
  resolution: 1080,
  quality: "balanced",
  frameRate: "source",
  includeCameraAudio: true,
  allowUpscale: false,
  revealWhenDone: false,
  postToProfile: false,
};

/** Export settings as they are stored: every choice may be missing. */
export const exportSettingsSchema = z.object(exportChoicesSchema.shape).partial();

/** Complete settings from anything: each choice that is missing or unknown takes its default. */
export function normalizeExportSettings(settings: unknown): ExportSettings {
  const given = Object(settings) as Record<string, unknown>;
  const valid = Object.entries(exportSettingsSchema.shape).flatMap(([key, schema]) => {
    const value = schema.safeParse(given[key]).data;
    return value === undefined ? [] : [[key, value]];
  });
  return { ...DEFAULT_EXPORT_SETTINGS, ...Object.fromEntries(valid) };
}

/**
 * The choices that the next export begins with. To leave the camera's sound out is for one export: another clip would be
 * silent without a word.
 */
export const lastingExportSettings = (settings: unknown): ExportSettings =>
  normalizeExportSettings({ ...Object(settings), includeCameraAudio: undefined });

type Version =
  { settings?: Partial<ExportSettings> | undefined; byDefault?: boolean | undefined } | undefined;

/**
 * What a new version of a clip's video takes over from the public one, or else from the last one, if somebody has chosen it.
 * Where the video is made, and what follows, is no part of that.
 */
export function keptChoices(last: Version, posted: Version): Partial<ExportSettings> | undefined {
  const earlier = [posted, last].find((version) => version?.settings && !version.byDefault);
  if (!earlier) return undefined;
  const { resolution, quality, frameRate, allowUpscale } = normalizeExportSettings(earlier.settings);
  return { resolution, quality, frameRate, allowUpscale };
}

/** What became of the requested size. */
export const exportResolutionOutcomeSchema = z.object({
  requested: z.literal(EXPORT_RESOLUTIONS),
  /** "source": an export at the recording's own size. */
  applied: z.union([z.literal(EXPORT_RESOLUTIONS), z.literal("source")]),
  width: z.number(),
  height: z.number(),
  /** The part of the recording that is shown. */
  sourceWidth: z.number(),
  sourceHeight: z.number(),
  upscaled: z.boolean(),
  /** A sentence for the user whenever the size is not simply what was asked for. */
  note: z.string().optional(),
});
export type ExportResolutionOutcome = z.infer<typeof exportResolutionOutcomeSchema>;
