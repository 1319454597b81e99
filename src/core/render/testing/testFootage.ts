import { execFile } from "node:child_process";
import { mkdir, mkdtemp, readdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import type { ClipRecord, ClipUserEdit, SegmentRef } from "#model/clip.ts";
import type { EditSegment } from "#model/editing/editSegments.ts";
import { planOutputSeconds } from "#model/editing/outputTime.ts";
import type { ClipLayout, LayoutElement } from "#model/layouts/layout.ts";

/** Tiny recordings whose grey tells the second they were taken in, and exports' pixels to read it back from. */

const run = promisify(execFile);
export const ffmpeg = (...args: string[]) => run("ffmpeg", ["-v", "error", "-nostdin", "-y", ...args]);

export const ffmpegOutput = async (...args: string[]): Promise<Buffer> =>
  (await run("ffmpeg", ["-v", "error", "-nostdin", ...args, "-"], { encoding: "buffer", maxBuffer: 2 ** 30 }))
    .stdout;

export async function testFolder(): Promise<{ path: string; remove: () => Promise<void> }> {
  const path = await mkdtemp(join(tmpdir(), "velmora-test-"));
  return { path, remove: () => removeFolder(path) };
}

/** Writes a video as the capture helper does: fragments behind one start, with time stamps that run on. */
export async function recordFragments(
  folder: string,
  video: readonly string[],
  fragmentSeconds: number,
): Promise<SegmentRef[]> {
  await mkdir(folder, { recursive: true });
  await ffmpeg(
    ...video,
    ...["-f", "hls", "-hls_time", String(fragmentSeconds), "-hls_list_size", "0"],
    ...["-hls_segment_type", "fmp4", "-hls_fmp4_init_filename", "init.mp4"],
    ...["-hls_segment_filename", join(folder, "part%03d.m4s"), join(folder, "list.m3u8")],
  );
  const parts = (await readdir(folder)).filter((name) => name.endsWith(".m4s")).sort();
  return parts.map((name, index) => ({
    path: join(folder, name),
    initializationPath: join(folder, "init.mp4"),
    startedAt: 1_000 + index * fragmentSeconds,
    endedAt: 1_000 + (index + 1) * fragmentSeconds,
    durationSeconds: fragmentSeconds,
  }));
}

const DARKEST = 20;
const GREY_PER_SECOND = 15;
const FRAGMENT_SECONDS = 2;
const RATE = 30;

/** A source of 8 s that brighten steadily. */
export const GREY_CLOCK = `nullsrc=s=160x90:r=${RATE}:d=8,geq=lum='${DARKEST}+T*${GREY_PER_SECOND}':cb=128:cr=128`;

/** Records the 8 s of `GREY_CLOCK` in four fragments. */
export function recordFootage(folder: string): Promise<SegmentRef[]> {
  const encode = ["-c:v", "libx264", "-preset", "ultrafast", "-crf", "12", "-pix_fmt", "yuv420p"];
  const keyFrames = ["-g", String(RATE * FRAGMENT_SECONDS)];
  const source = ["-f", "lavfi", "-i", GREY_CLOCK];
  return recordFragments(folder, [...source, ...encode, ...keyFrames], FRAGMENT_SECONDS);
}

/** As fast as a browser encodes its camera. */
export const LIVE_VP8 = ["-c:v", "libvpx", "-threads", "1", "-deadline", "realtime"];

/** A white camera with a tone, written like a live recorder's: it declares no length. */
export async function recordCamera(path: string, seconds: number): Promise<void> {
  await ffmpeg(
    ...["-f", "lavfi", "-i", `color=white:s=64x48:r=${RATE}:d=${seconds}`],
    ...["-f", "lavfi", "-i", `sine=f=440:d=${seconds}`],
    ...[...LIVE_VP8, "-c:a", "libopus", "-f", "webm", "-live", "1", path],
  );
}

/** A clip with this plan as its own, and as the user's when an edit is given. */
export function testClip(
  segments: SegmentRef[],
  plan: EditSegment[],
  more: Omit<Partial<ClipRecord>, "userEdit"> = {},
  userEdit?: Partial<ClipUserEdit>,
): ClipRecord {
  const sourceDurationSeconds = segments.reduce((sum, { durationSeconds }) => sum + durationSeconds, 0) || 8;
  const autoEdit = {
    sourceDurationSeconds,
    estimatedDurationSeconds: planOutputSeconds(plan),
    segments: plan,
  };
  return {
    id: "7d0f0f3a-0000-5000-8000-000000000001",
    symbol: "ES1!",
    side: "long",
    quantity: 2,
    openedAt: "2026-03-04T14:00:00.000Z",
    closedAt: "2026-03-04T14:05:06.789Z",
    durationSeconds: sourceDurationSeconds,
    segments,
    hasGaps: false,
    template: "clean",
    markers: [],
    status: "raw",
    autoEdit,
    ...(userEdit ? { userEdit: { ...autoEdit, overlays: [], updatedAt: "", ...userEdit } } : {}),
    ...more,
  };
}

/** Exports at the recording's own tiny size, for tests in which the canvas does not matter. */
export const TINY = { aspect: "original" } as const;

export const testLayout = (
  aspect: ClipLayout["aspect"],
  elements: readonly Partial<LayoutElement>[],
): ClipLayout => ({
  id: "layout",
  name: "Mine",
  aspect,
  background: "#000000",
  elements: elements.map((element, index) => ({ id: `e${index}`, z: index, ...element }) as LayoutElement),
  createdAt: "",
  updatedAt: "",
});

export const played = (start: number, end: number, speed = 1): EditSegment => ({
  start,
  end,
  speed,
  kind: "context",
});

/** The grey values, 0 to 255, of one frame or several after the filters. */
export async function pixelsAt(path: string, seconds: number, filters: string, frames = 1): Promise<Buffer> {
  const frame = ["-frames:v", String(frames), "-vf", `${filters},format=gray`, "-f", "rawvideo"];
  const stdout = await ffmpegOutput("-threads", "1", "-ss", String(seconds), "-i", path, ...frame);
  if (stdout.length === 0) throw new Error(`${path} shows nothing at ${seconds}s`);
  return stdout;
}

const patch = (x: number, y: number) => `crop=8:8:(iw-8)*${x}:(ih-8)*${y},scale=1:1:flags=area`;

/** The grey of a small patch around a point of the picture, given in fractions. */
export const greyAt = async (path: string, seconds: number, x = 0.5, y = 0.5): Promise<number> =>
  (await pixelsAt(path, seconds, patch(x, y)))[0]!;

/** The same at several moments of an export, read in one go. */
export async function greysAt(path: string, moments: readonly number[], x = 0.5, y = 0.5): Promise<number[]> {
  const frames = moments.map((seconds) => Math.floor(seconds * RATE));
  const greys = await pixelsAt(path, 0, patch(x, y), Math.max(...frames) + 1);
  return frames.map((frame) => greys[frame]!);
}

/** For `toBeCloseTo`: within a sixth of a second, as near as the grey tells it. */
export const CLOSE = 0.5;

/** The second of the recording that an export shows. */
export const sourceSecondAt = async (
  path: string,
  seconds: number,
  x?: number,
  y?: number,
): Promise<number> => toSourceSecond(await greyAt(path, seconds, x, y));

export const sourceSecondsAt = async (path: string, moments: readonly number[]): Promise<number[]> =>
  (await greysAt(path, moments)).map(toSourceSecond);

const toSourceSecond = (grey: number) => (toVideoLevel(grey) - DARKEST) / GREY_PER_SECOND;

/** ffmpeg stretches the video's 16 to 235 to a picture's 0 to 255. */
const toVideoLevel = (grey: number) => 16 + (grey * 219) / 255;
