import type { DesktopApi } from "#contract/desktopApi.ts";

/** The requests that the core answers. */
export function desktop(): DesktopApi {
  if (!window.velmora) throw new Error("The desktop bridge is missing.");
  return window.velmora;
}
