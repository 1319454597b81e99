import { withTimeLimit } from "#core/common/index.ts";
import type { BridgeDefinition, Shell, ShellWindow } from "#desktop/shell.ts";

export type CameraShell = Pick<
  Shell,
  "info" | "createWindow" | "session" | "mediaAccessStatus" | "askForMediaAccess"
>;

/** The browser gives a camera another id in each partition, so every camera page uses this one. */
export const WEBCAM_PARTITION = "persist:velmora-webcam";

const LOAD_TIMEOUT_MS = 60_000;
const READY_TIMEOUT_MS = 20_000;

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

/** The camera's time limit runs from the moment its page is there: a browser may first have to be started for it. */
export async function loadAndAwait<T>(
  window: ShellWindow,
  page: string,
  answer: Promise<T>,
  lateMessage: string,
): Promise<T> {
  await withTimeLimit(Promise.race([window.loadDocument(page), answer]), LOAD_TIMEOUT_MS, lateMessage);
  return withTimeLimit(answer, READY_TIMEOUT_MS, lateMessage);
}
