import { type DesktopBootstrap, IPC } from "#contract/desktopApi.ts";
import { buildAccountBootstrapSection } from "#core/online/index.ts";
import { assertSafeExportDirectory } from "#core/render/index.ts";
import { listedClip } from "#model/clip.ts";
import { changeSettings } from "../../changeSettings.ts";
import type { Handlers } from "../answering.ts";
import type { RenderingSwitch } from "../cloud/renderingSwitch.ts";
import { mayUse } from "../cloudClips.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";
import { mediaEnableNotice } from "./mediaNotice.ts";

/** The page's first answer, and the settings. */
export function applicationRequests(
  services: Services,
  events: PageEvents,
  rendering: RenderingSwitch | undefined,
  onPageListens: (() => void) | undefined,
): Handlers<"bootstrap" | "updateSettings" | "listCameraDevices"> {
  const { shell, mainWindow, store, vault, layouts, reconciler, backend, permissions, camera, controller } =
    services;
  const { platform, version, packaged } = shell.info;

  /** Tells the user when the system keeps a camera or microphone shut that was just switched on. */
  async function noticeMediaRefusal(kind: "camera" | "microphone"): Promise<void> {
    const notice = mediaEnableNotice(kind, platform, {
      granted: platform === "darwin" && (await shell.askForMediaAccess(kind).catch(() => false)),
      windowsStatus: platform === "win32" ? (await permissions.snapshot())[kind] : undefined,
    });
    if (notice) events.notify({ level: "warning", ...notice });
  }

  let { startupNotices } = services;
  /** Tells what the start has dropped. The window's first focus may look again before the page has asked for this. */
  let startupReport = reconciler.lastReport();
  /** Called after the answer to "bootstrap", with which the page begins to listen to events. */
  function tellStartupNotices(): void {
    for (const payload of startupNotices) mainWindow.current?.send(IPC.event, { type: "notice", payload });
    startupNotices = [];
    startupReport = undefined;
    onPageListens?.();
  }

  return {
    async bootstrap() {
      const account = await buildAccountBootstrapSection(services.account?.state);
      const answer: DesktopBootstrap = {
        platform,
        version,
        packaged,
        permissions: await permissions.snapshot(),
        nativeEngine: backend.getStatus(),
        capture: controller.getStatus(),
        settings: store.getSettings(),
        clips: store.getClips((clip) => mayUse(services.account, clip)).map(listedClip),
        layouts: layouts.getLayouts(),
        account,
        clipsFolder: vault.shownRoot(),
        library: startupReport ?? reconciler.lastReport(),
      };
      setImmediate(tellStartupNotices);
      return answer;
    },

    async updateSettings(asked) {
      const { cloudRenderingEnabled, ...others } = asked;
      if (rendering && cloudRenderingEnabled !== undefined) await rendering.turn(cloudRenderingEnabled);
      else if (cloudRenderingEnabled) throw new Error("Sign in before enabling cloud rendering.");
      const patch = rendering ? others : asked;
      if (patch.microphoneEnabled) await noticeMediaRefusal("microphone");
      if (patch.cameraEnabled) await noticeMediaRefusal("camera");
      const folder = patch.exportSettings?.destinationDirectory;
      const checked = folder
        ? {
            ...patch,
            exportSettings: {
              ...patch.exportSettings,
              destinationDirectory: assertSafeExportDirectory(folder, "Export folder"),
            },
          }
        : patch;
      try {
        return await changeSettings(services, checked, events);
      } finally {
        if (patch.launchAtLogin !== undefined) shell.setLoginItem(patch.launchAtLogin);
      }
    },

    async listCameraDevices() {
      if (!store.getSettings().cameraEnabled) throw new Error("Turn on Camera before choosing a source.");
      const { phase } = controller.getStatus();
      if (phase !== "idle" && phase !== "error")
        throw new Error("Stop the current session before changing cameras.");
      return camera.listCameraDevices();
    },
  };
}
