import type { Size } from "#model/geometry.ts";
import { durationTolerance, type MediaProbe } from "../programs/mediaProbe.ts";
import type { RenderRuntime } from "../programs/runtime.ts";
import { RenderFailure } from "../renderFailure.ts";

/** What a finished export must measure. */
export interface ExpectedGeometry extends Size {
  requirement: string;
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

  if (width !== expected.width || height !== expected.height)
    throw fail(
      `The exported clip is ${width}x${height} but ${expected.requirement} requires ${expected.width}x${expected.height}.`,
    );
  if (Math.abs(durationSeconds - plannedSeconds) > durationTolerance(plannedSeconds))
    throw fail(
      `The exported clip is ${durationSeconds.toFixed(2)}s but the edit plan called for ${plannedSeconds.toFixed(2)}s. FFmpeg exited 0 while losing footage, so the export is not usable.`,
    );
  return probe;
}
