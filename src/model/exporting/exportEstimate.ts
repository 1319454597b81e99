import type { Size } from "../geometry.ts";
import { type ExportFrameRate, type ExportQuality, qualityProfile } from "./exportSettings.ts";

/** What an export will roughly cost, told before it starts. */

/** "chunked" renders the edit piece by piece, side by side; "legacy" in one pass. */
export type ExportPipeline = "chunked" | "legacy";

const FIXED_SECONDS = 5;
const DECODE_SECONDS_PER_SOURCE_SECOND_PER_MEGAPIXEL = 0.0036;
const ENCODE_SECONDS_PER_SOURCE_SECOND_PER_MEGAPIXEL = 0.0062;
const SIZE_MEGAPIXEL_EXPONENT = 0.6;
const CHUNKED_SPEEDUP = 1.6;

export interface ExportCostInput {
  quality: ExportQuality;
  canvas: Size;
  source: Size;
  sourceDurationSeconds: number;
  outputDurationSeconds: number;
  frameRate: ExportFrameRate;
  pipeline: ExportPipeline;
}

export interface ExportCostEstimate {
  estimatedEncodeSeconds: number;
  estimatedMegabytes: number;
}

export function estimateExportCost(input: ExportCostInput): ExportCostEstimate {
  const profile = qualityProfile(input.quality);
  const rate = (input.frameRate === "source" ? 60 : input.frameRate) / 60;
  const canvas = megapixels(input.canvas);
  const sourceSeconds = Math.max(0, input.sourceDurationSeconds);
  const decoding = megapixels(input.source) * DECODE_SECONDS_PER_SOURCE_SECOND_PER_MEGAPIXEL;
  const encoding =
    canvas * rate * profile.relativeEncodeCost * ENCODE_SECONDS_PER_SOURCE_SECOND_PER_MEGAPIXEL;
  const work = sourceSeconds * (decoding + encoding);
  const megabits =
    Math.max(0, input.outputDurationSeconds) *
    rate *
    profile.estimatedMegabitsPerSecondAtOneMegapixel *
    canvas ** SIZE_MEGAPIXEL_EXPONENT;
  return {
    estimatedEncodeSeconds: oneDecimal(
      FIXED_SECONDS + (input.pipeline === "chunked" ? work / CHUNKED_SPEEDUP : work),
    ),
    estimatedMegabytes: oneDecimal(megabits / 8),
  };
}

const megapixels = ({ width, height }: Size) => (width * height) / 1e6;
const oneDecimal = (value: number) => Math.round(value * 10) / 10;
