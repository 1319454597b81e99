import { stat } from "node:fs/promises";
import type { ClipRecord } from "#model/clip.ts";
import type { ProxySegment } from "#model/editing/segmentProxy.ts";
import { framedBox, framedPixels } from "#model/exporting/exportCanvas.ts";
import type { Size } from "#model/geometry.ts";
import { processBytes } from "../exporting/chunkProcesses.ts";
import { measureVideo, type Video } from "../playing/media.ts";
import { pieceSeconds, placeOnOutput } from "../playing/pieces.ts";
import { playVideo } from "../playing/playback.ts";
import { pictureArguments, x264Arguments } from "../programs/encodeArguments.ts";
import { FilterGraph, WorkFiles } from "../programs/filterGraph.ts";
import { assertSafeAbsoluteMediaPath, assertSafeAbsoluteMp4Path } from "../programs/mediaPaths.ts";
import type { MediaProbe } from "../programs/mediaProbe.ts";
import type { MediaTools, ProgressListener } from "../programs/mediaTools.ts";
import { inWorkingFolder, placeWhenComplete, type RenderRuntime } from "../programs/runtime.ts";
import { RenderFailure } from "../renderFailure.ts";

export interface MadeProxy {
  path: string;
  probe: MediaProbe;
}

/** Makes single segments of an edit, already at their speed, for a player that cannot play so fast. */
export class SegmentProxies {
  /** An edit asks for many proxies of one preview, and measuring reads all of it. */
  private measured?: { version: string; video: Video };

  constructor(private readonly runtime: RenderRuntime) {}

  async materialize(
    { rawPath, region }: ClipRecord,
    segment: ProxySegment,
    destinationPath: string,
    onProgress?: ProgressListener,
    signal?: AbortSignal,
  ): Promise<MadeProxy> {
    const tools = this.runtime.tools.until(signal);
    if (!rawPath)
      throw new RenderFailure(
        "validate",
        "This clip has no joined recording to cut a fast preview from yet.",
      );
    assertSafeAbsoluteMediaPath(rawPath, "Clip preview path");
    assertSafeAbsoluteMp4Path(destinationPath, "Segment proxy path");
    assertPlayable(segment);
    const recording = await this.measure(rawPath);
    const size = await sizeWithin(tools, recording, segment);
    const video = { ...recording, picture: { ...recording.picture, ...size } };
    const { frameRate, colors } = video.picture;
    const piece = placeOnOutput([segment], frameRate);
    const probe = await inWorkingFolder(this.runtime, "proxy", (folder) =>
      placeWhenComplete(destinationPath, async (staging) => {
        const graph = new FilterGraph(new WorkFiles(folder));
        const { width, height } = framedPixels(video.picture, undefined);
        const { x, y } = framedBox(video.picture, region);
        // The page looks for the region where the recording has it.
        const picture = playVideo(graph, video, piece, {
          region,
          shape: [`pad=${width}:${height}:${x}:${y}`],
        });
        const args = [
          ...(await graph.arguments()),
          ...pictureArguments(picture, x264Arguments("ultrafast", 23), frameRate, colors),
          ...["-movflags", "+faststart", staging],
        ];
        const bytes = processBytes({ canvas: video.picture, quality: "fast" });
        await tools.encode(bytes, args, "render", pieceSeconds(piece), onProgress);
        return tools.probe(staging, "The segment preview");
      }),
    );
    return { path: destinationPath, probe };
  }

  private async measure(path: string): Promise<Video> {
    const file = await stat(path).catch(() => undefined);
    const version = [path, file?.size, file?.mtimeMs].join();
    if (this.measured?.version === version) return this.measured.video;
    const video = await measureVideo(this.runtime.tools, path, "The clip preview");
    this.measured = { version, video };
    return video;
  }
}

/**
 * The size of the window during the segment, by which the page finds the framed part in the proxy. Nothing when the
 * window was resized within the segment: then the proxy has the size with which the recording begins.
 */
async function sizeWithin(
  tools: MediaTools,
  { path, origin }: Video,
  { start, end }: ProxySegment,
): Promise<Size | undefined> {
  const moments = [start, end].map((seconds) => `${origin + seconds}%+#1`).join();
  const entries = ["-select_streams", "v:0", "-show_entries", "frame=width,height", "-of", "csv=p=0"];
  const answer = await tools.ffprobe(path, ["-read_intervals", moments, ...entries]);
  const [first, last] = answer.trim().split(/\s+/);
  const [width, height] = (first ?? "").split(",").map(Number);
  return first === last && width && height ? { width, height } : undefined;
}

function assertPlayable({ start, end, speed }: ProxySegment): void {
  const assert = (holds: boolean, value: number, rule: string) => {
    if (!(Number.isFinite(value) && holds)) throw new RangeError(`A segment proxy ${rule}`);
  };
  assert(start >= 0, start, "must start at or after zero");
  assert(end > start, end, "must end after it starts");
  assert(speed > 0, speed, "speed must be greater than zero");
}
