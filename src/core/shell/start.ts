import { join } from "node:path";
import { runtimeEnvironmentFor } from "#core/account/index.ts";
import {
  CaptureController,
  createCaptureBackend,
  PermissionService,
  resolveMediaBinaries,
  WebcamRecorder,
} from "#core/capture/index.ts";
import { consoleLogger, describeError } from "#core/common/index.ts";
import {
  backfillRecoveredThumbnails,
  ClipReconciler,
  ClipStore,
  ClipVault,
  defaultClipsRoot,
  defaultLayoutPath,
  defaultStatePath,
  LayoutStore,
} from "#core/library/index.ts";
import { RenderService } from "#core/render/index.ts";
import type { Shell, Unsubscribe } from "#desktop/shell.ts";
import { registerIpc } from "./api/registerIpc.ts";
import { ApplicationTray } from "./applicationTray.ts";
import { AppUpdates } from "./appUpdates.ts";
import { developmentCsp } from "./contentPolicy.ts";
import { MainWindow } from "./mainWindow.ts";
import { MEDIA_SCHEME, mediaRootsOf, serveMedia } from "./mediaScheme.ts";
import { CapturePanels } from "./panels.ts";
import { explainEnvironmentConflict, secondInstanceIntent } from "./secondInstance.ts";
import { Shutdown, type ShutdownStep } from "./shutdown.ts";
import { UpdateDialogs } from "./updateDialogs.ts";

/** What start-up has built so far: a quit at any moment ends exactly this. */
interface Running {
  store?: ClipStore;
  backend?: ReturnType<typeof createCaptureBackend>;
  camera?: WebcamRecorder;
  controller?: CaptureController;
  panels?: CapturePanels;
  unregisterIpc?: Unsubscribe;
  updates?: AppUpdates;
}

/** Builds every service of the core in one fixed order, wires them to each other and opens the main window. */
export async function start(shell: Shell): Promise<void> {
  const { info } = shell;
  const environment = runtimeEnvironmentFor({ packaged: info.packaged });
  const windowLogger = consoleLogger("window");
  shell.registerMediaScheme(MEDIA_SCHEME);
  if (!(await shell.acquireSingleInstance({ environment }))) {
    shell.quit();
    return;
  }

  const pageServer = info.packaged ? undefined : process.env.VELMORA_PAGE_SERVER;
  const mainWindow = new MainWindow(shell, windowLogger, pageServer);
  const running: Running = {};
  const shutdown = new Shutdown(shell, {
    detach() {
      running.updates?.stop();
      running.unregisterIpc?.();
      running.panels?.dispose();
    },
    steps: () => shutdownSteps(running),
    giveUp: () => running.updates?.cancelInstall(),
    handOver: () => running.updates?.installAfterShutdown() ?? false,
  });
  shell.on("second-instance", (handedOver) => {
    mainWindow.show();
    const intent = secondInstanceIntent(environment, handedOver);
    if (intent.kind === "environment-conflict")
      explainEnvironmentConflict(shell, environment, intent.requested, windowLogger);
  });
  shell.on("all-windows-closed", () => {
    if (info.platform !== "darwin") shell.quit();
  });

  await shell.whenReady();
  shell.setAppUserModelId("com.velmora.desktop");
  shell.handleMediaScheme(MEDIA_SCHEME, (request) => serveMedia(request, mediaRootsOf(shell)));
  // The page copies links and reports; it needs nothing else of the system.
  shell.session().setPermissionRule((permission) => permission === "clipboard-write");
  if (pageServer)
    shell.session().setResponseHeaders({ "Content-Security-Policy": developmentCsp(pageServer) });

  const store = await openLibrary(shell);
  running.store = store;

  const backend = createCaptureBackend(shell);
  running.backend = backend;
  await backend.start();
  const permissions = new PermissionService(backend, shell);

  const binaries = resolveMediaBinaries({
    platform: info.platform,
    arch: process.arch,
    packaged: info.packaged,
    resourcesPath: info.resourcesPath,
  });
  for (const warning of binaries.warnings) console.warn(`[binaries] ${warning}`);
  if (binaries.problems.length > 0) {
    const problems = binaries.problems.join("\n\n");
    console.error(`[binaries] ${problems}`);
    shell.showErrorBox("Velmora cannot start", problems);
    shell.quit();
    return;
  }
  const renderer = new RenderService({
    ffmpegPath: binaries.ffmpeg.path,
    ffprobePath: binaries.ffprobe.path,
    tempRoot: join(shell.folder("temp"), "Velmora"),
    thumbnailRoot: join(shell.folder("pictures"), "Velmora", "Thumbnails"),
  });

  const clipsRoot = defaultClipsRoot(shell.folder("videos"));
  const vault = new ClipVault(clipsRoot, { isDeleted: (id) => store.isClipDeleted(id) });
  const reconciler = new ClipReconciler(store, clipsRoot);
  await reconcile(reconciler);
  const layouts = await openLayouts(shell);

  const camera = new WebcamRecorder(shell);
  running.camera = camera;
  const controller = new CaptureController(backend, store, camera, {
    videosFolder: shell.folder("videos"),
    vault,
    createThumbnail: (clip) => renderer.createClipThumbnail(clip),
  });
  running.controller = controller;
  await recoverRecordings(controller, store, renderer, vault, reconciler);

  const panels = new CapturePanels({
    shell,
    backend,
    controller,
    store,
    showMainWindow: () => mainWindow.show(),
    accountId: () => "local-device",
  });
  running.panels = panels;
  running.unregisterIpc = registerIpc(
    {
      shell,
      mainWindow,
      store,
      layouts,
      vault,
      reconciler,
      backend,
      permissions,
      camera,
      controller,
      renderer,
      ffprobePath: binaries.ffprobe.path!,
      panels,
    },
    { packaged: info.packaged, pageAddress: info.pageAddress, pageServer },
  );
  await mainWindow.open();

  const dialogs = new UpdateDialogs({
    shell,
    logger: windowLogger,
    showMainWindow: () => mainWindow.show(),
    isShuttingDown: () => shutdown.started,
  });
  const tray = new ApplicationTray(shell, windowLogger, {
    open: () => mainWindow.show(),
    stopCapture: () => void controller.stop().catch(() => {}),
    checkForUpdates: () => dialogs.check(updates),
  });
  const updates = new AppUpdates({
    updater: info.packaged ? shell.updater : undefined,
    changed: (status) => tray.refresh(status),
    requestQuit: () => shell.quit(),
    log: (error) => console.warn("[updates]", describeError(error)),
    promptAtLaunch: (version) => dialogs.promptAtLaunch(version),
    launchInstallFailed: () => dialogs.launchInstallFailed(),
  });
  running.updates = updates;
  tray.create(updates);
  updates.start();

  shell.on("window-focus", (window) => {
    if (window !== mainWindow.current) return;
    reconciler
      .onFocus()
      .catch((error) =>
        console.warn("[clips] Could not re-read the Clips folder on focus:", describeError(error)),
      );
  });
  shell.on("activate", () => {
    if (!panels.isInUse && !mainWindow.current?.isVisible()) mainWindow.show();
  });
}

const shutdownSteps = ({ store, controller, camera, backend }: Running): ShutdownStep[] => [
  ...(store
    ? [{ name: "local settings", failure: "Settings shutdown failed", run: () => store.settled() }]
    : []),
  ...(controller
    ? [{ name: "capture", failure: "Capture shutdown failed", run: () => controller.stop() }]
    : []),
  ...(camera ? [{ name: "webcam", failure: "Webcam shutdown failed", run: () => camera.dispose() }] : []),
  ...(backend
    ? [{ name: "native helper", failure: "Native helper shutdown failed", run: () => backend.dispose() }]
    : []),
];

async function openLibrary(shell: Shell): Promise<ClipStore> {
  const store = new ClipStore(defaultStatePath(shell.folder("userData")));
  const { clipIdMigration: moved } = await store.load();
  if (moved)
    console.info(
      `[clips] Migrated ${moved.migrated} clip(s) onto UUID ids (${moved.superseded} superseded, ${moved.directoriesRenamed} folder(s) moved).`,
    );
  return store;
}

async function openLayouts(shell: Shell): Promise<LayoutStore> {
  const layouts = new LayoutStore(defaultLayoutPath(shell.folder("userData")));
  const { status, error, quarantinePath } = await layouts.load();
  if (error)
    console.warn(`[layouts] ${status}: ${error}${quarantinePath ? ` (preserved at ${quarantinePath})` : ""}`);
  return layouts;
}

async function reconcile(reconciler: ClipReconciler): Promise<void> {
  try {
    const { removedIds } = await reconciler.run();
    if (removedIds.length > 0)
      console.warn(`[clips] Dropped ${removedIds.length} clip(s) whose media is no longer on disk.`);
  } catch (error) {
    console.warn("[clips] Could not reconcile the library with the Clips folder:", describeError(error));
  }
}

/** Brings back what an interrupted run recorded, before anyone can look at the library. */
async function recoverRecordings(
  controller: CaptureController,
  store: ClipStore,
  renderer: RenderService,
  vault: ClipVault,
  reconciler: ClipReconciler,
): Promise<void> {
  try {
    const recovered = await controller.recoverOrphanedCaptures();
    reconciler.recoveryFinished();
    if (recovered > 0)
      console.warn(
        `[capture] Recovered ${recovered} intact recording(s) that an older shutdown left out of the library.`,
      );
  } catch (error) {
    console.warn("[capture] Could not scan interrupted recordings:", describeError(error));
  }
  const { generated, failed } = await backfillRecoveredThumbnails(store, renderer, vault);
  if (generated > 0)
    console.warn(`[capture] Generated ${generated} thumbnail(s) for recovered recording(s).`);
  if (failed > 0)
    console.warn(
      `[capture] Could not generate ${failed} recovered recording thumbnail(s); the footage is intact and thumbnail generation will retry next launch.`,
    );
}
