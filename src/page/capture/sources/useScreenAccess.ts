/*
 * Derives the screen access state from the boot permissions and two store facts: whether a restart
 * is required, and whether a permission message exists, which counts as having asked.
 */
import type { DesktopBootstrap } from "#contract/desktopApi.ts";
import { useVelmoraStore } from "../../store/index.ts";
import { type ScreenAccess, screenAccess } from "./sourceChoice.ts";

export function useScreenAccess({ permissions, nativeEngine }: DesktopBootstrap): ScreenAccess {
  const requiresRestart = useVelmoraStore((state) => state.screenPermissionRequiresRestart);
  const asked = useVelmoraStore((state) => state.screenPermissionMessage !== undefined);
  // Where Velmora has no way to record, no permission would help.
  return nativeEngine.backend.supportsCapture ? screenAccess(permissions, requiresRestart, asked) : "ready";
}
