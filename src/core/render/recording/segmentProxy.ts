import type { ClipRecord } from "#model/clip.ts";
import type { ProxySegment } from "#model/segmentProxy.ts";
import { filterNumber } from "../programs/filterText.ts";
import { assertSafeAbsoluteMediaPath, assertSafeAbsoluteMp4Path } from "../programs/mediaPaths.ts";
import { measuredFrameRate } from "../programs/mediaProbe.ts";
import type { ProgressListener } from "../programs/mediaTools.ts";
import { placeWhenComplete, type RenderRuntime } from "../programs/runtime.ts";
import { RenderFailure } from "../renderFailure.ts";
import type { MadeMedia } from "./clipPreview.ts";

export interface SegmentProxyInput {
  sourcePath: string;
  destinationPath: string;
  segment: ProxySegment;
  frameRate: number;
}

export function buildSegmentProxyArguments(input: SegmentProxyInput): string[] {
  const { sourcePath, destinationPath, frameRate } = input;
  const { start, end, speed } = input.segment;
  assertSafeAbsoluteMediaPath(sourcePath, "Clip preview path");
  assertSafeAbsoluteMp4Path(destinationPath, "Segment proxy path");
  assertBound(start >= 0, start, "must start at or after zero");
  assertBound(end > start, end, "must end after it starts");
  assertBound(speed > 0, speed, "speed must be greater than zero");
  assertBound(frameRate > 0, frameRate, "frame rate must be greater than zero");
  return [
    ...["-ss", filterNumber(start), "-to", filterNumber(end), "-i", sourcePath, "-an"],
    ...["-vf", `setpts=(PTS-STARTPTS)/${filterNumber(speed)},fps=${filterNumber(frameRate)}`],
    ...["-c:v", "libx264", "-preset", "ultrafast", "-crf", "23", "-pix_fmt", "yuv420p"],
    ...["-movflags", "+faststart", destinationPath],
  ];
}

function assertBound(holds: boolean, value: number, rule: string): void {
  if (!(Number.isFinite(value) && holds)) throw new RangeError(`A segment proxy ${rule}`);
}

/** One segment of the edit, already at its speed, for a player that cannot play so fast. */
export async function materializeSegmentProxy(
  runtime: RenderRuntime,
  clip: ClipRecord,
  segment: ProxySegment,
  destinationPath: string,
  onProgress?: ProgressListener,
): Promise<MadeMedia> {
  const { tools } = runtime;
  const sourcePath = clip.rawPath;
  if (!sourcePath)
    throw new RenderFailure("validate", "This clip has no joined recording to cut a fast preview from yet.");
  assertSafeAbsoluteMp4Path(destinationPath, "Segment proxy path");
  const frameRate = measuredFrameRate(await tools.probe(sourcePath, "The clip preview"));
  const seconds = (segment.end - segment.start) / segment.speed;
  const probe = await placeWhenComplete(destinationPath, async (staging) => {
    const args = buildSegmentProxyArguments({ sourcePath, destinationPath: staging, segment, frameRate });
    await tools.runFfmpeg(args, "render", seconds, onProgress);
    return tools.probe(staging, "The segment preview");
  });
  return { path: destinationPath, probe };
}
