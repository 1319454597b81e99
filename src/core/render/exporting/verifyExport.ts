import type { Size } from "#model/geometry.ts";
import { durationTolerance, type MediaProbe } from "../programs/mediaProbe.ts";
import type { RenderRuntime } from "../programs/runtime.ts";
import { RenderFailure } from "../renderFailure.ts";

export const sizeOf = ({ width, height }: Size): Size => ({ width, height });

/** What a finished export must measure. */
export interface ExpectedGeometry extends Size {
  tolerancePixels: number;
  requirement: string;
}

export function expectedOriginalGeometry(joined: Size, framed: Size): ExpectedGeometry {
  if (framed.width === joined.width && framed.height === joined.height)
    return {
      ...sizeOf(joined),
      tolerancePixels: 0,
      requirement: "an original-size export of this recording",
    };
  return {
    width: Math.floor(framed.width),
    height: Math.floor(framed.height),
    tolerancePixels: 2,
    requirement: "an original-size export of the framed region",
  };
}

export async function verifyExport(
  { tools }: RenderRuntime,
  path: string,
  expected: ExpectedGeometry,
  plannedSeconds: number,
): Promise<MediaProbe> {
  const probe = await tools.probe(path, "The exported clip");
  const { codec, width, height, durationSeconds } = probe;
  const fail = (message: string) => new RenderFailure("verify", message);
  if (!codec.toLowerCase().startsWith("h264"))
    throw fail(`The exported clip is ${codec || "an unknown codec"}, not H.264.`);

  const { tolerancePixels, requirement } = expected;
  const near = (measured: number, wanted: number) => Math.abs(measured - wanted) <= tolerancePixels;
  if (!near(width, expected.width) || !near(height, expected.height)) {
    const within = tolerancePixels > 0 ? ` (within ${tolerancePixels}px)` : "";
    throw fail(
      `The exported clip is ${width}x${height} but ${requirement} requires ${expected.width}x${expected.height}${within}.`,
    );
  }
  if (Math.abs(durationSeconds - plannedSeconds) > durationTolerance(plannedSeconds))
    throw fail(
      `The exported clip is ${durationSeconds.toFixed(2)}s but the edit plan called for ${plannedSeconds.toFixed(2)}s. FFmpeg exited 0 while losing footage, so the export is not usable.`,
    );
  return probe;
}
