import { join } from "node:path";
import type { DesktopNotice } from "#contract/desktopApi.ts";
import { type RuntimeEnvironment, runtimeEnvironmentFor } from "#core/account/index.ts";
import {
  type CaptureBackend,
  CaptureController,
  copyCamera,
  createCaptureBackend,
  PermissionService,
  resolveMediaBinaries,
  WebcamRecorder,
} from "#core/capture/index.ts";
import { RemoteClipLibrary } from "#core/cloud/index.ts";
import {
  consoleLogger,
  describeError,
  freeMemory,
  IS_INSTALLED_BUILD,
  markOfThisComputer,
} from "#core/common/index.ts";
import {
  ClipChanges,
  ClipReconciler,
  type ClipStore,
  ClipVault,
  defaultClipsRoot,
  finishDeletions,
  libraryTimeIn,
  ownLibraryTimeIn,
} from "#core/library/index.ts";
import type { AccountGraph } from "#core/online/index.ts";
import { contentProtectionSupport, currentPlatformFacts } from "#core/panels/index.ts";
import { RenderService, removeOldWorkingFolders, stillInTime } from "#core/render/index.ts";
import type { Shell, Unsubscribe } from "#desktop/shell.ts";
import { activityHooks, startAccountLayer } from "./accountStart.ts";
import { registerIpc } from "./api/registerIpc.ts";
import type { Services } from "./api/services.ts";
import { developmentCsp } from "./contentPolicy.ts";
import {
  exportSearch,
  openLayouts,
  openLibrary,
  reconcile,
  recoverRecordings,
  removeOldStills,
} from "./libraryStart.ts";
import { keepLog } from "./logFile.ts";
import { MEDIA_SCHEME, mediaRootsOf, serveMedia } from "./mediaScheme.ts";
import { RoomForWork } from "./roomForWork.ts";
import { explainEnvironmentConflict, secondInstanceIntent } from "./secondInstance.ts";
import { finishesWithin, Shutdown, type ShutdownStep } from "./shutdown.ts";
import { SparePreviews } from "./sparePreviews.ts";
import type { AppUpdates } from "./tray/appUpdates.ts";
import { startTrayAndUpdates } from "./tray/trayAndUpdates.ts";
import { endOnUncaughtErrors } from "./uncaughtErrors.ts";
import { MainWindow } from "./windows/mainWindow.ts";
import { CapturePanels } from "./windows/panels.ts";
import { openWorkingFolder } from "./workingFolder.ts";

const CANNOT_START = "Velmora cannot start";
const CAPTURE_PATIENCE_MS = 6_000;

/** What start-up has built so far: a quit at any moment ends exactly this. */
interface Running {
  mainWindow?: MainWindow;
  store?: ClipStore;
  backend?: CaptureBackend;
  account?: AccountGraph;
  remote?: RemoteClipLibrary;
  camera?: WebcamRecorder;
  controller?: CaptureController;
  panels?: CapturePanels;
  unregisterIpc?: Unsubscribe;
  updates?: AppUpdates;
}

/** Starts the application, unless it runs already; a quit ends whatever has been built by then. */
export async function start(shell: Shell): Promise<void> {
  const { info } = shell;
  const environment = runtimeEnvironmentFor({ packaged: info.packaged });
  const logger = consoleLogger("window");
  shell.registerMediaScheme(MEDIA_SCHEME);
  const first = await shell.acquireSingleInstance({ environment }).catch((error) => {
    const folder = shell.folder("userData");
    shell.showErrorBox(
      CANNOT_START,
      `It keeps its data in ${folder}, and cannot write there: ${describeError(error)}`,
    );
    shell.exit(1);
  });
  if (!first) {
    shell.quit();
    return;
  }

  const pageServer = IS_INSTALLED_BUILD || info.packaged ? undefined : process.env.VELMORA_PAGE_SERVER;
  const mainWindow = new MainWindow(shell, logger, pageServer);
  const running: Running = { mainWindow };
  const shutdown = new Shutdown(shell, {
    finishPage: () => mainWindow.current?.run("globalThis.velmoraSaveEdits?.()"),
    detach() {
      running.updates?.stop();
      mainWindow.retire();
      running.unregisterIpc?.();
      running.panels?.dispose();
    },
    steps: () => shutdownSteps(running),
    giveUp: () => running.updates?.cancelInstall(),
    handOver() {
      const isInstalling = running.updates?.installAfterShutdown() ?? false;
      // macOS unpacks and checks the new version first. Meanwhile nobody would answer the window's page.
      if (isInstalling) mainWindow.current?.hide();
      return isInstalling;
    },
  });
  endOnUncaughtErrors(shutdown, keepLog(shell.folder("logs")));
  shell.on("second-instance", (handedOver) => {
    if (shutdown.started) return shutdown.startAgain();
    mainWindow.show();
    const intent = secondInstanceIntent(environment, handedOver);
    if (intent.kind === "environment-conflict")
      explainEnvironmentConflict(shell, environment, intent.requested, logger);
  });
  shell.on("all-windows-closed", () => {
    if (info.platform !== "darwin") shell.quit();
  });

  try {
    const [services] = await Promise.all([
      buildServices(shell, environment, pageServer, running),
      // The page loads while the library is read.
      shell.whenReady().then(() => {
        if (!shutdown.started) mainWindow.open();
      }),
    ]);
    // The user has quit meanwhile: open nothing.
    if (!services || shutdown.started) return;
    openApplication(mainWindow, pageServer, services, running);
    running.updates = startTrayAndUpdates(shell, mainWindow, services, logger, () => shutdown.started);
  } catch (error) {
    // The quit has closed what the start was still using.
    if (shutdown.started) return;
    console.error(error);
    shell.showErrorBox(CANNOT_START, describeError(error));
    shell.quit();
  }
}

type BuiltServices = Omit<Services, "mainWindow" | "panels">;

/**
 * Builds every service in one fixed order, while the desktop gets ready to show windows; nothing when the application
 * cannot start.
 */
export async function buildServices(
  shell: Shell,
  environment: RuntimeEnvironment,
  pageServer: string | undefined,
  running: Running,
): Promise<BuiltServices | undefined> {
  shell.setAppUserModelId("com.velmora.desktop");
  const mediaRoots = mediaRootsOf(shell, () => running.remote?.mediaRoots() ?? []);
  shell.handleMediaScheme(MEDIA_SCHEME, (request) => serveMedia(request, mediaRoots));
  // The page copies links and reports; it needs nothing else of the system.
  shell.session().setPermissionRule((permission) => permission === "clipboard-write");
  if (pageServer)
    shell.session().setResponseHeaders({ "Content-Security-Policy": developmentCsp(pageServer) });

  const { store, notice: libraryNotice } = await openLibrary(shell);
  running.store = store;
  const backend = createCaptureBackend(shell);
  running.backend = backend;
  // The start does not wait for the capture helper, whose first run the system delays to examine the program.
  backend.start().catch((error) => console.warn("[capture]", describeError(error)));
  const permissions = new PermissionService(backend, shell);

  const programs = findMediaPrograms(shell);
  if (!programs) return undefined;
  const tempRoot = await openWorkingFolder(shell);
  await removeOldWorkingFolders(tempRoot);
  const renderer = new RenderService({
    ...programs,
    tempRoot,
    // Stills that no clip here shows are deleted, and another computer that shares the pictures may show them.
    thumbnailRoot: join(shell.folder("pictures"), "Velmora", "Thumbnails", markOfThisComputer()),
    shell,
  });

  const clipsRoot = defaultClipsRoot(shell.folder("videos"));
  const vault = new ClipVault(clipsRoot, {
    isDeleted: (id) => store.isClipDeleted(id),
    libraryTime: () => store.writtenAt,
    hasLeft: (id) => store.finishDeletion(id).catch(() => {}),
    moveToTrash: (path) => shell.moveToTrash(path),
    copyCamera: (...part) => copyCamera(renderer, ...part),
  });
  const reconciler = new ClipReconciler(store, clipsRoot);
  const libraryTime = await libraryTimeIn(clipsRoot);
  const isOutdated = store.isOutdated(libraryTime);
  const isFromBackup = store.isFromBackup(await ownLibraryTimeIn(clipsRoot));
  const compared = store.whole.then(() => reconcile(store, clipsRoot, reconciler, libraryTime));
  // With the clips of many years, the window opens meanwhile and shows the newest. But what is outdated must not be edited.
  if (isOutdated) store.readRest();
  if (isOutdated || store.isWhole) await compared;
  store.whole = compared.then(() => {});
  const { layouts, notice: layoutsNotice } = await openLayouts(shell);
  const clips = new ClipChanges(store, vault);
  const previews = new SparePreviews({
    ...{ store, clips, vault, renderer },
    shownClips: async () => (await running.mainWindow?.shownClips()) ?? [],
  });
  const room = new RoomForWork({
    previews,
    clipsFolder: clipsRoot,
    userFolder: shell.folder("userData"),
    workingFolder: tempRoot,
    isSessionOn: () => controller.isSessionOn,
  });
  const library = { store, clips, layouts, renderer, room, isFromBackup };
  const account = await startAccountLayer(shell, environment, library, tempRoot);
  running.account = account;
  const remote = account && new RemoteClipLibrary({ account, store, clips, layouts, renderer, room });
  running.remote = remote;

  const camera = new WebcamRecorder(shell);
  running.camera = camera;
  const controller = new CaptureController(backend, store, camera, {
    videosFolder: shell.folder("videos"),
    vault,
    makeRoom: (bytes) => previews.makeRoomForTrade(bytes),
    createThumbnail: (clip) => stillInTime(renderer.createClipThumbnail(clip)),
    ...(account && activityHooks(account)),
  });
  running.controller = controller;

  return {
    shell,
    store,
    clips,
    account,
    remote,
    layouts,
    vault,
    reconciler,
    backend,
    permissions,
    camera,
    controller,
    renderer,
    previews,
    room,
    startupNotices: [
      libraryNotice,
      compared,
      Promise.resolve(layoutsNotice),
      Promise.resolve(overlayNotice(shell, backend, store)),
    ],
  };
}

/** Opens the panels, and answers the page. */
function openApplication(
  mainWindow: MainWindow,
  pageServer: string | undefined,
  services: BuiltServices,
  running: Running,
): void {
  const { shell, backend, controller, store, clips, vault, reconciler, account, renderer } = services;
  const panels = new CapturePanels({
    shell,
    backend,
    controller,
    store,
    showMainWindow: () => mainWindow.show(),
    accountId: () => account?.session.accountId ?? "local-device",
  });
  running.panels = panels;
  const { packaged, pageAddress } = shell.info;
  running.unregisterIpc = registerIpc(
    { ...services, mainWindow, panels },
    { packaged, pageAddress, pageServer },
  );
  mainWindow.beginToAnswer();
  const lookForExports = exportSearch(store, clips, renderer);
  // This takes its time; the page is told of each recovered clip as of any new trade.
  void store.whole
    .then(() =>
      Promise.allSettled([
        recoverRecordings(controller, store, clips, renderer, reconciler),
        finishDeletions(store, vault),
        lookForExports(),
      ]),
    )
    .then(() => removeOldStills(store, renderer))
    .then(freeMemory);

  shell.on("window-focus", (window) => {
    if (window !== mainWindow.current) return;
    store.whole
      .then(() => reconciler.onFocus())
      .then((looked) => looked && lookForExports())
      .catch((error) =>
        console.warn("[clips] Could not re-read the Clips folder on focus:", describeError(error)),
      );
    controller
      .recoverLeftovers()
      .catch((error) => console.warn("[capture] Could not bring footage in on focus:", describeError(error)));
    // Another computer may have changed the account meanwhile, or the open clip in a folder that both share.
    void account?.state.refresh();
    void mainWindow.shownClips().then((ids) => Promise.allSettled(ids.map((id) => clips.latest(id))));
  });
  shell.on("activate", () => {
    if (!panels.isInUse && !mainWindow.current?.isVisible()) mainWindow.show();
  });
}

/** Without ffmpeg no clip can be cut: an installed build that lacks it says so and ends. */
function findMediaPrograms(shell: Shell): { ffmpegPath: string; ffprobePath: string } | undefined {
  const { platform, packaged, resourcesPath } = shell.info;
  const { ffmpeg, ffprobe, problems, warnings } = resolveMediaBinaries({
    platform,
    arch: process.arch,
    packaged,
    resourcesPath,
  });
  for (const warning of warnings) console.warn(`[binaries] ${warning}`);
  if (ffmpeg.path && ffprobe.path) return { ffmpegPath: ffmpeg.path, ffprobePath: ffprobe.path };
  const missing = problems.join("\n\n");
  console.error(`[binaries] ${missing}`);
  shell.showErrorBox(CANNOT_START, missing);
  shell.quit();
  return undefined;
}

/** Told when this machine records its screen but cannot keep the panels out of the recording. */
function overlayNotice(shell: Shell, backend: CaptureBackend, store: ClipStore): DesktopNotice | undefined {
  const { platform, systemVersion } = shell.info;
  const recordsThisScreen = backend.descriptor.supportsCapture && backend.descriptor.platform === platform;
  const support = contentProtectionSupport(currentPlatformFacts(platform, systemVersion));
  if (!recordsThisScreen || store.getSettings().overlayCaptureEnabled || support.status === "supported")
    return undefined;
  console.warn(`[overlay] content protection ${support.status}: ${support.reason}`);
  return {
    level: support.status === "unsupported" ? "error" : "warning",
    title: "The Velmora overlay may appear in your clips",
    message: support.reason,
  };
}

/** A long trade's footage can take minutes to copy. What is not in its clip by then is brought in by the next start. */
const stopCapture = (controller?: CaptureController) =>
  controller && finishesWithin(CAPTURE_PATIENCE_MS, controller.stop());

const shutdownSteps = ({ store, controller, camera, backend, account }: Running): ShutdownStep[] => [
  { name: "local settings", failure: "Settings shutdown failed", run: () => store?.settled() },
  { name: "capture", failure: "Capture shutdown failed", run: () => stopCapture(controller) },
  { name: "webcam", failure: "Webcam shutdown failed", run: () => camera?.dispose() },
  { name: "native helper", failure: "Native helper shutdown failed", run: () => backend?.dispose() },
  { name: "library", failure: "Library shutdown failed", run: () => store?.close() },
  { name: "account service", failure: "Account service shutdown failed", run: () => account?.dispose() },
];
