import { type DesktopBootstrap, IPC } from "#contract/desktopApi.ts";
import { runtimeEnvironmentFor } from "#core/account/index.ts";
import { consoleLogger } from "#core/common/index.ts";
import type { Shell } from "#desktop/shell.ts";
import { DEFAULT_SETTINGS } from "#model/settings.ts";
import { describeRejectedSender, isTrustedFrame, UntrustedSenderError } from "./api/senderCheck.ts";
import { MainWindow } from "./mainWindow.ts";
import { MEDIA_SCHEME, mediaRootsOf, serveMedia } from "./mediaScheme.ts";

/** Builds every service of the core in one fixed order and opens the main window. */
export async function start(shell: Shell): Promise<void> {
  const environment = runtimeEnvironmentFor({ packaged: shell.info.packaged });
  shell.registerMediaScheme(MEDIA_SCHEME);
  if (!(await shell.acquireSingleInstance({ environment }))) {
    shell.quit();
    return;
  }
  await shell.whenReady();
  shell.setAppUserModelId("com.velmora.desktop");
  shell.handleMediaScheme(MEDIA_SCHEME, (request) => serveMedia(request, mediaRootsOf(shell)));

  const pageServer = shell.info.packaged ? undefined : process.env.VELMORA_PAGE_SERVER;
  const mainWindow = new MainWindow(shell, consoleLogger("window"), pageServer);
  const rules = { packaged: shell.info.packaged, pageAddress: shell.info.pageAddress, pageServer };
  mainWindow.handle(IPC.bootstrap, (frame): DesktopBootstrap => {
    if (!isTrustedFrame(frame, rules)) {
      console.warn(`[ipc] refused a call from ${describeRejectedSender(frame)}`);
      throw new UntrustedSenderError();
    }
    return firstBootstrap(shell);
  });
  shell.on("second-instance", () => mainWindow.show());
  shell.on("all-windows-closed", () => shell.quit());
  await mainWindow.open();
}

function firstBootstrap(shell: Shell): DesktopBootstrap {
  const backend = {
    id: "unsupported",
    platform: shell.info.platform,
    label: "No capture",
    supportsCapture: false,
    transport: "none",
    launch: "none",
    screenRecordingGate: "unknown",
    reportsPermissions: false,
  } as const;
  return {
    platform: shell.info.platform,
    version: shell.info.version,
    packaged: shell.info.packaged,
    permissions: {
      platform: shell.info.platform,
      screen: "unknown",
      accessibility: "unknown",
      microphone: "unknown",
      camera: "unknown",
      screenAuthority: "unknown",
      mediaAuthority: "unknown",
    },
    nativeEngine: { health: "unavailable", backend, restartCount: 0, recentLog: [] },
    capture: { phase: "idle", bufferSeconds: 180, retainedSeconds: 0, chartWatcher: { phase: "stopped" } },
    settings: DEFAULT_SETTINGS,
    clips: [],
    layouts: [],
    account: { status: "unavailable", version: 1, reason: "The account service did not start." },
  };
}
