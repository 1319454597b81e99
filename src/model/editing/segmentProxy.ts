import type { EditSegment } from "./editSegments.ts";

/** Segments too fast for the page's player are played from a small file that already runs at their speed. */

const MAXIMUM_PREVIEW_PLAYBACK_RATE = 16;
const WINDOWS_MAXIMUM_PREVIEW_PLAYBACK_RATE = 1;

/** The fastest rate at which the page's player plays a recording by itself. */
export const maximumPreviewPlaybackRate = (platform: string): number =>
  platform === "win32" ? WINDOWS_MAXIMUM_PREVIEW_PLAYBACK_RATE : MAXIMUM_PREVIEW_PLAYBACK_RATE;

export const needsProxy = ({ speed }: Pick<EditSegment, "speed">, platform: string): boolean =>
  Number.isFinite(speed) && speed > maximumPreviewPlaybackRate(platform);

export type ProxySegment = Pick<EditSegment, "start" | "end" | "speed">;

/** The proxy's file name without its ending; core and page find one another by it. */
export const proxyKeyFor = ({ start, end, speed }: ProxySegment): string =>
  [start, end, speed].map((value) => value.toFixed(3)).join("-");

/** The folder of a clip's proxies inside the clip's folder. */
export const PROXY_FOLDER = "proxy";

/** The key in a proxy's file name. Other files have none, nor do hidden ones, which are still being written. */
export const proxyKeyFromFileName = (fileName: string): string | undefined =>
  fileName.endsWith(".mp4") && !fileName.startsWith(".") ? fileName.slice(0, -".mp4".length) : undefined;
