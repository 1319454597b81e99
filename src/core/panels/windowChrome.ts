import type { WindowOptions } from "#desktop/shell.ts";

/** How the application's windows look on each operating system, and whether recordings can leave them out. */

export interface PlatformFacts {
  /** The operating system's own identifier: "darwin", "win32", "linux"… */
  platform: string;
  /** Absent when it cannot be read. */
  windowsBuild?: number;
}

const WINDOWS_MICA_MIN_BUILD = 22_621;
const WINDOWS_CONTENT_PROTECTION_MIN_BUILD = 19_041;
const TITLE_BAR_HEIGHT = 52;
const WINDOWS_CONTROL_STRIP_WIDTH = 152;
const OPAQUE_BACKGROUND = "#050506";
const TRANSPARENT_BACKGROUND = "#00000000";
const CONTROL_SYMBOL_COLOR = "#f5f5f6";

export function currentPlatformFacts(platform: string, systemVersion?: string): PlatformFacts {
  return platform === "win32" ? { platform, windowsBuild: parseWindowsBuild(systemVersion) } : { platform };
}

/** From "10.0.22621", "10.0.22621.1702" or the bare build number. */
function parseWindowsBuild(version: unknown): number | undefined {
  if (typeof version !== "string") return undefined;
  const [, third, bare] = /^\d+\.\d+\.(\d+)|^(\d{4,6})$/.exec(version.trim()) ?? [];
  return Number(third ?? bare) || undefined;
}

const supportsMica = ({ platform, windowsBuild = 0 }: PlatformFacts): boolean =>
  platform === "win32" && windowsBuild >= WINDOWS_MICA_MIN_BUILD;

export interface MainWindowChrome {
  windowOptions: Pick<WindowOptions, "titleBar" | "backgroundColor" | "material">;
  /** A material of the system shows behind the page. */
  systemBackdrop: boolean;
  /** The part of the title bar that the system's own window buttons take. */
  controlStrip: { edge: "left" | "right" | "none"; width: number };
}

export function mainWindowChrome(facts: PlatformFacts): MainWindowChrome {
  switch (facts.platform) {
    case "darwin":
      return {
        windowOptions: {
          titleBar: { style: "hidden-inset", buttonPosition: { x: 18, y: 17 } },
          backgroundColor: TRANSPARENT_BACKGROUND,
          material: "under-window",
        },
        systemBackdrop: true,
        controlStrip: { edge: "left", width: TITLE_BAR_HEIGHT },
      };
    case "win32": {
      const mica = supportsMica(facts);
      // Without a material nothing would be drawn behind a clear strip.
      const color = mica ? TRANSPARENT_BACKGROUND : OPAQUE_BACKGROUND;
      return {
        windowOptions: {
          titleBar: {
            style: "hidden",
            overlay: { color, symbolColor: CONTROL_SYMBOL_COLOR, height: TITLE_BAR_HEIGHT },
          },
          backgroundColor: color,
          ...(mica && { material: "mica" }),
        },
        systemBackdrop: mica,
        controlStrip: { edge: "right", width: WINDOWS_CONTROL_STRIP_WIDTH },
      };
    }
    default:
      return {
        windowOptions: { titleBar: { style: "default" }, backgroundColor: OPAQUE_BACKGROUND },
        systemBackdrop: false,
        controlStrip: { edge: "none", width: 0 },
      };
  }
}

/** Windows 11 rounds the corners of frameless windows, which would cut into what a panel draws there. */
export function panelWindowChrome({
  platform,
}: PlatformFacts): Pick<WindowOptions, "panel" | "roundedCorners"> {
  if (platform === "darwin") return { panel: true };
  return platform === "win32" ? { roundedCorners: false } : {};
}

export type ContentProtectionSupport =
  { status: "supported" } | { status: "unknown" | "unsupported"; reason: string };

/** Whether this machine can keep the panels out of screen recordings. */
export function contentProtectionSupport({
  platform,
  windowsBuild,
}: PlatformFacts): ContentProtectionSupport {
  if (platform === "darwin") return { status: "supported" };
  if (platform !== "win32")
    return {
      status: "unsupported",
      reason: `Velmora cannot hide its overlay from screen recordings on ${platform}, so the overlay may appear in your clips.`,
    };
  if (windowsBuild === undefined)
    return {
      status: "unknown",
      reason:
        "Velmora could not read this machine's Windows build number, so it cannot confirm that the floating overlay is hidden from screen recordings. Hiding it needs Windows 10 version 2004 (build 19041) or newer. If your clips show the Velmora pill over the chart, collapse or close the overlay before trading.",
    };
  if (windowsBuild >= WINDOWS_CONTENT_PROTECTION_MIN_BUILD) return { status: "supported" };
  return {
    status: "unsupported",
    reason: `This machine runs Windows 10 build ${windowsBuild}. Hiding a window from screen recordings needs build 19041 (Windows 10 version 2004) or newer, so the Velmora overlay and the region picker WILL be recorded into your clips. Update Windows, or collapse the overlay and keep it off the part of the screen you are capturing.`,
  };
}
