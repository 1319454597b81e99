import type { BridgeDefinition, Shell, ShellWindow } from "#desktop/shell.ts";

export type CameraShell = Pick<
  Shell,
  "info" | "createWindow" | "session" | "mediaAccessStatus" | "askForMediaAccess"
>;

/** Camera ids are remembered by page session, so every camera page uses this one. */
export const WEBCAM_PARTITION = "persist:velmora-webcam";

/** A page that nobody sees, allowed to use camera and microphone and nothing else. */
export function openHiddenPage(shell: CameraShell, bridge: BridgeDefinition): ShellWindow {
  shell
    .session(WEBCAM_PARTITION)
    .setPermissionRule((permission) => permission === "camera" || permission === "microphone");
  const window = shell.createWindow({
    title: "Velmora camera",
    width: 320,
    height: 240,
    skipTaskbar: true,
    hiddenPage: true,
    backgroundThrottling: false,
    partition: WEBCAM_PARTITION,
    bridge,
  });
  try {
    window.setContentProtection(true);
  } catch {
    // The page is hidden anyway.
  }
  return window;
}
