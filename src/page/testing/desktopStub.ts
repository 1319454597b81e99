import { clamp } from "#model/clamp.ts";
import { assessRenderRequirements } from "#model/exporting/renderRequirements.ts";
import "../strictPolicy.ts";
import type { CaptureSource, CaptureStatus } from "#contract/capture.ts";
import type { DesktopApi, DesktopBootstrap, DesktopEvent } from "#contract/desktopApi.ts";
import { type ClipRecord, listedClip } from "#model/clip.ts";
import { qualityProfile } from "#model/exporting/exportSettings.ts";
import { mergeGuideSettings } from "#model/guides.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { DEFAULT_SETTINGS } from "#model/settings.ts";
import { createElement, createLayout } from "../logic/layoutDocument.ts";
import { devClips } from "./clips.ts";

/** The clips are whole: the page gets of them what the core would give. */
type StubBoot = Omit<DesktopBootstrap, "clips"> & { clips: ClipRecord[] };

/** A desktop in memory: it answers what the core would, and `push` sends what the core would push. */
export interface DesktopStub extends DesktopApi {
  boot: StubBoot;
  sources: CaptureSource[];
  push(event: DesktopEvent): void;
}

export interface StubOptions {
  clips?: ClipRecord[];
  changes?: Partial<StubBoot>;
}

export function createDesktopStub({ clips = devClips(24), changes = {} }: StubOptions = {}): DesktopStub {
  const listeners = new Set<(event: DesktopEvent) => void>();
  const push = (event: DesktopEvent) => {
    for (const listener of listeners) listener(event);
  };
  const boot: StubBoot = { ...structuredClone(defaultBoot(clips)), ...changes };

  const setCapture = (capture: CaptureStatus) => {
    boot.capture = capture;
    push({ type: "capture-status", payload: capture });
    return capture;
  };
  const clipOf = (id: string) => {
    const clip = boot.clips.find((candidate) => candidate.id === id);
    if (!clip) throw new Error("That clip is no longer in the library.");
    return clip;
  };
  const setClip = (clip: ClipRecord) => {
    boot.clips = boot.clips.map((old) => (old.id === clip.id ? clip : old));
    push({ type: "clip-updated", payload: clip });
    return clip;
  };
  async function render(id: string): Promise<ClipRecord> {
    setClip({ ...clipOf(id), status: "rendering" });
    for (let ratio = 0; ratio <= 1; ratio += 0.1) {
      push({ type: "render-progress", payload: { clipId: id, ratio } });
      await pause(300);
    }
    return setClip({ ...clipOf(id), status: "ready" });
  }

  const stub: DesktopStub = {
    boot,
    sources: devSources,
    push,
    bootstrap: async () => structuredClone({ ...boot, clips: boot.clips.map(listedClip) }),
    cloudRenderStatus: async () => ({
      jobs: [],
      requirements: assessRenderRequirements("darwin", 8, 2 ** 34),
    }),
    cancelCloudRender: async () => {},
    listCaptureSources: async () => {
      await pause(120);
      return { sources: stub.sources, discovery: "screencapturekit", screenPermission: true };
    },
    captureSourceThumbnail: async (id) => drawChart(id.length * 31 + Number(id.split(":")[1]), 480, 300),
    pickCaptureRegion: async () => {
      await pause(400);
      return { status: "confirmed", region: { x: 0.02, y: 0.08, width: 0.8, height: 0.84 } };
    },
    refreshPermissions: async () => boot.permissions,
    requestScreenPermission: async () => ({
      granted: true,
      requiresRestart: false,
      helperRestarted: false,
      permissions: { ...boot.permissions, screen: "granted" },
    }),
    openPermissionSettings: async () => {},
    startCapture: async ({ source }) =>
      setCapture({
        ...boot.capture,
        phase: "buffering",
        sourceName: source.name,
        startedAt: new Date().toISOString(),
        retainedSeconds: 180,
        chartWatcher: { phase: "watching" },
      }),
    stopCapture: async () => setCapture(idleCapture),
    updateSettings: async ({
      cameraDevice = boot.settings.cameraDevice,
      defaultLayoutId = boot.settings.defaultLayoutId,
      exportSettings,
      guides,
      ...patch
    }) => {
      boot.settings = {
        ...boot.settings,
        ...patch,
        cameraDevice: cameraDevice ?? undefined,
        defaultLayoutId: defaultLayoutId ?? undefined,
        exportSettings: { ...boot.settings.exportSettings, ...exportSettings },
        guides: mergeGuideSettings(boot.settings.guides, guides),
      };
      push({ type: "settings-changed", payload: boot.settings });
      return boot.settings;
    },
    listCameraDevices: async () => [{ id: "facetime", label: "FaceTime HD Camera" }],
    readClip: async (id) => clipOf(id),
    revealClip: async () => true,
    deleteClip: async (id) => {
      boot.clips = boot.clips.filter((clip) => clip.id !== id);
      return true;
    },
    saveClipEdit: async (id, userEdit, template = clipOf(id).template) =>
      setClip({ ...clipOf(id), userEdit, template }),
    setClipSymbol: async (id, symbol) => ({
      clip: setClip({ ...clipOf(id), symbol: symbol.trim().toUpperCase() }),
      cloud: "not-synced",
    }),
    noteLook: async (id) => setClip({ ...clipOf(id), awaitsLook: undefined }),
    getClipCloudProjectState: async (clipId) => ({ clipId, state: "not-synced" }),
    saveClipCloudEdits: async (clipId) => ({ clipId, state: "not-synced" }),
    ensureClipPreview: async (id) => clipOf(id),
    ensureCloudClipSource: async (id) => clipOf(id),
    ensureSegmentProxy: async () => ({ path: "" }),
    autoEdit: () => unavailable("Auto Edit"),
    mergeClips: () => unavailable("Merging"),
    previewExportPlan: async (clipId, settings = {}) => {
      await pause(200);
      const { resolution: requested = 1080, quality = "balanced", frameRate = "source" } = settings;
      const source = { sourceWidth: 1920, sourceHeight: 1080 };
      return {
        clipId,
        resolution: { requested, applied: 1080, width: 1920, height: 1080, ...source, upscaled: false },
        quality: qualityProfile(quality),
        frameRate,
        outputDurationSeconds: clipOf(clipId).durationSeconds,
        destinationDirectory: `/Movies/Velmora/Clips/${clipId}/exports`,
        fileName: `${clipOf(clipId).symbol}-clean-1080p.mp4`,
        outputPath: "",
        estimatedEncodeSeconds: 18,
        estimatedMegabytes: 24.2,
        lacksCamera: !clipOf(clipId).webcamPath,
        warnings: [],
      };
    },
    renderClip: (id) => render(id),
    renderClipWithLayout: (id) => render(id),
    listLayouts: async () => boot.layouts,
    saveLayout: async (layout) => {
      boot.layouts = [layout as ClipLayout, ...boot.layouts.filter(({ id }) => id !== layout.id)];
      return boot.layouts;
    },
    deleteLayout: async () => boot.layouts,
    pickImageFile: async () => null,
    getDiagnostics: () => unavailable("The diagnostics snapshot"),
    saveDiagnosticFrame: () => unavailable("A diagnostic frame"),
    restartNativeHelper: async () => boot.nativeEngine,
    onEvent(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
  return stub;
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

async function unavailable(what: string): Promise<never> {
  throw new Error(`${what} needs the desktop application.`);
}

const idleCapture: CaptureStatus = {
  phase: "idle",
  bufferSeconds: 180,
  retainedSeconds: 0,
  chartWatcher: { phase: "stopped" },
};

const defaultBoot = (clips: ClipRecord[]): StubBoot => ({
  platform: "darwin",
  version: "0.1.0",
  packaged: false,
  permissions: {
    platform: "darwin",
    screen: "granted",
    accessibility: "granted",
    microphone: "granted",
    camera: "granted",
    screenAuthority: "helper",
    mediaAuthority: "macos-tcc",
  },
  nativeEngine: {
    health: "ready",
    restartCount: 0,
    recentLog: [],
    backend: {
      id: "macos",
      platform: "darwin",
      label: "macOS",
      supportsCapture: true,
      transport: "unix-socket",
      launch: "launch-services",
      screenRecordingGate: "tcc-responsible-process",
      reportsPermissions: true,
    },
  },
  capture: idleCapture,
  settings: { ...DEFAULT_SETTINGS, guides: { welcomeCompleted: true, tutorials: {} } },
  clips,
  olderClips: 0,
  layouts: devLayouts,
  clipsFolder: "~/Movies/Velmora/Clips",
  account: { status: "unavailable", version: 1, reason: "This page runs without the desktop application." },
});

const devLayouts = (["desktop", "mobile", "square"] as const).map((aspect) => {
  const layout = createLayout(aspect, `${aspect[0]?.toUpperCase()}${aspect.slice(1)} recap`);
  for (const kind of ["symbol", "side", "finalPnl", "elapsed"] as const) {
    layout.elements.push(createElement(kind, aspect, layout.elements));
  }
  return layout;
});

const window = (number: number, appName: string, name: string, bundleId: string): CaptureSource => ({
  id: `window:${number}`,
  kind: "window",
  name,
  appName,
  bundleId,
  nativeWindowId: number,
  bounds: { x: 0, y: 0, width: 1728, height: 1080 },
  boundsCoordinateSpace: "points",
  displayId: 1,
  isCapturable: true,
  discovery: "screencapturekit",
});

const devSources: CaptureSource[] = [
  window(412, "Notes", "Trading plan", "com.apple.Notes"),
  window(387, "TradingView", "ES1! 6 012.25 ▲ +0.42% Morning", "com.tradingview.tradingviewapp.desktop"),
  window(391, "Google Chrome", "NQ1! 21 840.50 ▼ −0.18% — TradingView", "com.google.Chrome"),
  { ...window(398, "Finder", "Downloads", "com.apple.finder"), isCapturable: false },
  window(402, "Slack", "#desk — Slack", "com.tinyspeck.slackmacgap"),
  {
    id: "screen:1",
    kind: "screen",
    name: "Built-in Display",
    bounds: { x: 0, y: 0, width: 1728, height: 1117 },
    boundsCoordinateSpace: "points",
    displayId: 1,
    isCapturable: true,
    discovery: "screencapturekit",
  },
];

/** A candle chart as a data address, drawn by the browser itself. */
function drawChart(seed: number, width: number, height: number): string {
  const canvas = document.createElement("canvas");
  canvas.width = width;
  canvas.height = height;
  const context = canvas.getContext("2d")!;
  context.fillStyle = "#0d1016";
  context.fillRect(0, 0, width, height);
  let price = height / 2;
  for (let x = 6; x < width - 30; x += 9) {
    seed = (seed * 1103515245 + 12345) % 2 ** 31;
    const change = (seed / 2 ** 31 - 0.48) * 34;
    context.fillStyle = change < 0 ? "#3ddc63" : "#ff6a80";
    context.fillRect(x + 2, Math.min(price, price + change) - 5, 1, Math.abs(change) + 10);
    context.fillRect(x, Math.min(price, price + change), 5, Math.max(1, Math.abs(change)));
    price = clamp(price + change, 20, height - 20);
  }
  return canvas.toDataURL("image/jpeg", 0.85);
}
