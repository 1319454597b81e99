import { setTimeout as pause } from "node:timers/promises";
import { type DesktopBootstrap, IPC } from "#contract/desktopApi.ts";
import { freeMemory } from "#core/common/index.ts";
import { FIRST_CLIPS } from "#core/library/index.ts";
import { buildAccountBootstrapSection } from "#core/online/index.ts";
import type { ListedClip } from "#model/clip.ts";
import { changeSettings } from "../../changeSettings.ts";
import type { Handlers } from "../answering.ts";
import type { RenderingSwitch } from "../cloud/renderingSwitch.ts";
import { mayUse } from "../cloudClips.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";
import { mediaEnableNotice } from "./mediaNotice.ts";

const CLIPS_AT_ONCE = 1000;
const BETWEEN_PARTS_MS = 20;
const ARRIVAL = "globalThis.velmora?.listLayouts().then(() => true)";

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
    for (const notice of startupNotices)
      void notice.then(
        (payload) => payload && mainWindow.current?.send(IPC.event, { type: "notice", payload }),
      );
    startupNotices = [];
    startupReport = undefined;
    onPageListens?.();
  }

  /** Completes once the page has what was sent before: everything reaches it in order. */
  const arrival = async () => mainWindow.current?.run(ARRIVAL).catch(() => {});

  const isUsable = (clip: ListedClip) => mayUse(services.account, clip);
  let listing = 0;
  /**
   * Sends them as they are by then, so few at a time that the page stays ready for every press, and no part before the last
   * has arrived: the answer to a press would have to wait for all that is on its way.
   */
  async function sendOlderClips(sent: readonly ListedClip[]): Promise<void> {
    const own = ++listing;
    await store.whole;
    // Their folders may have told more of them by now.
    for (const clip of sent) {
      const latest = store.getListedClip(clip.id) !== clip && store.getClip(clip.id);
      if (latest) events.send({ type: "clip-updated", payload: latest });
    }
    const known = new Set(sent.map(({ id }) => id));
    const clips = store.listClips((clip) => !known.has(clip.id) && isUsable(clip));
    for (let at = 0; own === listing && (at === 0 || at < clips.length); at += CLIPS_AT_ONCE) {
      const part = clips.slice(at, at + CLIPS_AT_ONCE).flatMap(({ id }) => store.getListedClip(id) ?? []);
      const olderClips = Math.max(0, clips.length - at - CLIPS_AT_ONCE);
      mainWindow.current?.send(IPC.event, { type: "older-clips", payload: { clips: part, olderClips } });
      await arrival();
      await pause(BETWEEN_PARTS_MS);
    }
    freeMemory();
  }

  return {
    async bootstrap() {
      const account = await buildAccountBootstrapSection(services.account?.state);
      const clips = store.newestClips(FIRST_CLIPS, isUsable);
      const answer: DesktopBootstrap = {
        platform,
        version,
        packaged,
        permissions: await permissions.snapshot(),
        nativeEngine: backend.getStatus(),
        capture: controller.getStatus(),
        settings: store.getSettings(),
        clips,
        olderClips: clips.length < FIRST_CLIPS ? 0 : store.clipCount - clips.length,
        layouts: layouts.getLayouts(),
        account,
        clipsFolder: vault.shownRoot(),
        library: startupReport ?? reconciler.lastReport(),
      };
      setImmediate(tellStartupNotices);
      setImmediate(() => void arrival().then(store.readRest));
      if (answer.olderClips > 0) setImmediate(() => void sendOlderClips(clips));
      return answer;
    },

    async updateSettings(asked) {
      const { cloudRenderingEnabled, ...others } = asked;
      if (rendering && cloudRenderingEnabled !== undefined) await rendering.turn(cloudRenderingEnabled);
      else if (cloudRenderingEnabled) throw new Error("Sign in before enabling cloud rendering.");
      const patch = rendering ? others : asked;
      if (patch.microphoneEnabled) await noticeMediaRefusal("microphone");
      if (patch.cameraEnabled) await noticeMediaRefusal("camera");
      try {
        return await changeSettings(services, patch, events);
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
