import type { Readable } from "node:stream";
import type { BrowserWindowConstructorOptions, MenuItemConstructorOptions } from "electron";
import type { MediaResponse, MenuItem, PagePermission, WindowOptions } from "../shell.ts";
import { bridgeArgument } from "./bridgeMessages.ts";

/** Translates between the shell's types and Electron's. Nothing here needs Electron to run. */

const TITLE_BAR_STYLES = { default: "default", hidden: "hidden", "hidden-inset": "hiddenInset" } as const;

export function browserWindowOptions(
  options: WindowOptions,
  { preload, packaged }: { preload: string; packaged: boolean },
): BrowserWindowConstructorOptions {
  const {
    show,
    panel,
    titleBar,
    material,
    bridge,
    partition,
    backgroundThrottling,
    hiddenPage,
    ...sameInBoth
  } = options;
  return {
    ...sameInBoth,
    show: show === true && !hiddenPage,
    useContentSize: true,
    // macOS would push the region picker off the menu bar, and with it off the screen that it frames.
    enableLargerThanScreen: options.frame === false,
    ...(panel && { type: "panel" }),
    ...(titleBar && { titleBarStyle: TITLE_BAR_STYLES[titleBar.style] }),
    ...(titleBar?.buttonPosition && { trafficLightPosition: titleBar.buttonPosition }),
    ...(titleBar?.overlay && { titleBarOverlay: titleBar.overlay }),
    ...(material === "mica" && { backgroundMaterial: material }),
    // The trader works in another application; the material keeps its look meanwhile.
    ...(material === "under-window" && { vibrancy: material, visualEffectState: "active" }),
    webPreferences: {
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      devTools: !packaged,
      spellcheck: false,
      backgroundThrottling: backgroundThrottling ?? true,
      ...(partition && { partition }),
      ...(bridge && { preload, additionalArguments: [bridgeArgument(bridge)] }),
    },
  };
}

/** Electron's own menu would offer Reload and the developer tools. macOS needs one for its Quit, Copy and Paste. */
export const applicationMenu = (platform: string): MenuItemConstructorOptions[] | undefined =>
  platform === "darwin"
    ? [{ role: "appMenu" }, { role: "fileMenu" }, { role: "editMenu" }, { role: "windowMenu" }]
    : undefined;

export function menuEntry(item: MenuItem): MenuItemConstructorOptions {
  switch (item.type) {
    case "item":
      return { label: item.label, enabled: item.enabled ?? true, click: () => item.click() };
    case "separator":
      return item;
    case "quit":
      return { role: "quit", ...(item.label && { label: item.label }) };
  }
}

const MEDIA_PERMISSIONS: Record<string, PagePermission> = { video: "camera", audio: "microphone" };

/** All that the rule must grant for one of Electron's permissions. "media" that names no device is about both. */
export function permissionsAskedFor(name: string, mediaKinds: string[] = []): PagePermission[] {
  if (name === "clipboard-sanitized-write") return ["clipboard-write"];
  if (name !== "media") return ["other"];
  const named = mediaKinds.filter((kind) => kind !== "unknown");
  return (named.length > 0 ? named : ["video", "audio"]).map((kind) => MEDIA_PERMISSIONS[kind] ?? "other");
}

export function withHeaders(
  headers: Record<string, string[]>,
  laidOver: Record<string, string>,
): Record<string, string | string[]> {
  const replaced = Object.keys(laidOver).map((name) => name.toLowerCase());
  const kept = Object.entries(headers).filter(([name]) => !replaced.includes(name.toLowerCase()));
  return { ...Object.fromEntries(kept), ...laidOver };
}

/** Lets every page read the answer, as the media scheme is another origin than theirs. All pages are our own. */
export function webResponse({ status, headers, body }: MediaResponse): Response {
  const readable = { ...headers, "access-control-allow-origin": "*", "access-control-expose-headers": "*" };
  return new Response(typeof body === "string" ? body : webStream(body), { status, headers: readable });
}

/** Closes the file when a player cancels, which it does with every seek, often before the first byte. */
function webStream(source: Readable): ReadableStream<Uint8Array> {
  const chunks = source[Symbol.asyncIterator]();
  return new ReadableStream({
    async pull(controller) {
      const { done, value } = await chunks.next();
      if (done) controller.close();
      else controller.enqueue(typeof value === "string" ? Buffer.from(value) : value);
    },
    cancel: () => void source.on("error", () => {}).destroy(),
  });
}
