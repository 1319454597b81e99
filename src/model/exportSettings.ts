import { z } from "zod";

export const EXPORT_RESOLUTIONS = [1080, 1440, 2160] as const;
export type ExportResolution = (typeof EXPORT_RESOLUTIONS)[number];

export const exportQualitySchema = z.enum(["fast", "balanced", "high"]);
export type ExportQuality = z.infer<typeof exportQualitySchema>;

export const exportFrameRateSchema = z.union([z.literal(30), z.literal(60), z.literal("source")]);
export type ExportFrameRate = z.infer<typeof exportFrameRateSchema>;

export const exportModeSchema = z.enum(["cloud", "local"]);

/** The user's export choices; `resolution` is the short side of the picture in pixels. */
export interface ExportSettings {
  exportMode?: "cloud" | "local";
  resolution: ExportResolution;
  quality: ExportQuality;
  frameRate: ExportFrameRate;
  includeCameraAudio: boolean;
  allowUpscale: boolean;
  revealWhenDone: boolean;
  postToProfile: boolean;
  destinationDirectory?: string;
}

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
export const exportSettingsSchema = z.object({
  exportMode: exportModeSchema.optional(),
  resolution: z.literal(EXPORT_RESOLUTIONS).optional(),
  quality: exportQualitySchema.optional(),
  frameRate: exportFrameRateSchema.optional(),
  includeCameraAudio: z.boolean().optional(),
  allowUpscale: z.boolean().optional(),
  revealWhenDone: z.boolean().optional(),
  postToProfile: z.boolean().optional(),
  destinationDirectory: z.string().min(1).max(4096).optional(),
});

/** What became of the requested size. */
export const exportResolutionOutcomeSchema = z.object({
  requested: z.literal(EXPORT_RESOLUTIONS),
  applied: z.union([z.literal(EXPORT_RESOLUTIONS), z.literal("source")]),
  width: z.number(),
  height: z.number(),
  sourceWidth: z.number(),
  sourceHeight: z.number(),
  upscaled: z.boolean(),
  note: z.string().optional(),
});
export type ExportResolutionOutcome = z.infer<typeof exportResolutionOutcomeSchema>;
