import { type DesktopEvent, IPC_ACCOUNT } from "#contract/desktopApi.ts";
import { CLIPS_REMOVED_NOTICE_TITLE, clipsRemovedNoticeMessage } from "#contract/removedClips.ts";
import { AccountChannel } from "#core/online/index.ts";
import type { Unsubscribe } from "#desktop/shell.ts";
import type { ClipRecord } from "#model/clip.ts";
import { answerRequests, type Handlers } from "./answering.ts";
import { uploadRecording } from "./automaticUploads.ts";
import { ClipExporter } from "./clipExporter.ts";
import { ClipMedia } from "./clipMedia.ts";
import { CloudExports } from "./cloud/cloudExports.ts";
import { cloudRequests } from "./cloud/cloudRequests.ts";
import { startCloudUpkeep } from "./cloud/cloudUpkeep.ts";
import { LatestEdits } from "./cloud/latestEdits.ts";
import { ProjectStates } from "./cloud/projectStates.ts";
import { PageEvents } from "./pageEvents.ts";
import { applicationRequests } from "./requests/applicationRequests.ts";
import { autoEditRequests } from "./requests/autoEditRequests.ts";
import { captureRequests } from "./requests/captureRequests.ts";
import { clipEditRequests } from "./requests/clipEditRequests.ts";
import { diagnosticsRequests } from "./requests/diagnosticsRequests.ts";
import { exportRequests } from "./requests/exportRequests.ts";
import { imageRequests } from "./requests/imageRequests.ts";
import { libraryRequests } from "./requests/libraryRequests.ts";
import { mergeRequests } from "./requests/mergeRequests.ts";
import { permissionRequests } from "./requests/permissionRequests.ts";
import { describeRejectedSender, type FrameRules, isTrustedFrame } from "./senderCheck.ts";
import type { Services } from "./services.ts";

/**
 * Answers the page's requests and tells it what happens, until the returned function is called. To add a request:
 * name it in the contract, check its arguments there, and answer it in one of the files listed here.
 */
export function registerIpc(services: Services, rules: FrameRules): Unsubscribe {
  const { shell, mainWindow, store, clips, account, remote, vault } = services;
  const { controller, backend, permissions, reconciler } = services;
  const events = new PageEvents(shell, mainWindow, store, account);
  const media = new ClipMedia(services, events);
  const projects = new ProjectStates(services, events);
  const latest = new LatestEdits(services, projects, events);
  const exportHere: ClipExporter["export"] = (id, request) => exporter.export(id, request);
  const cloud = account && new CloudExports(services, account, events, { media, projects, exportHere });
  const exporter: ClipExporter = new ClipExporter({ services, media, events, cloud, latest });
  const settleWishes = async () => cloud?.settleWishes(exporter.isExporting);
  const upkeep =
    account &&
    remote &&
    cloud &&
    startCloudUpkeep(account, remote, cloud.renders, cloud.rendering, settleWishes);

  const handlers: Handlers = {
    ...applicationRequests(services, events, cloud?.rendering, upkeep?.pageArrived),
    ...captureRequests(services),
    ...permissionRequests(services, events),
    ...libraryRequests(services, events, media.work, cloud?.renders),
    ...imageRequests(services),
    ...diagnosticsRequests(services, events),
    ...cloudRequests(services, projects, latest, cloud),
    ...clipEditRequests(services, events, media, projects, exporter.keepAsked),
    ...mergeRequests(services, events, media, latest),
    ...autoEditRequests(services, events),
    ...exportRequests(services, events, exporter),
  };
  const stopAnswering = answerRequests(handlers, services, rules);
  const accountChannel = new AccountChannel(
    account,
    (event) => mainWindow.current?.send(IPC_ACCOUNT.event, event),
    () => [...store.listClips((clip) => !clip.cloudSource)],
  );
  const stopAccount = mainWindow.handle(IPC_ACCOUNT.command, (frame, [command]) =>
    isTrustedFrame(frame, rules)
      ? accountChannel.answer(command)
      : accountChannel.refuseSender(describeRejectedSender(frame)),
  );

  const forward = (event: DesktopEvent) => {
    if (event.type === "capture-status") mainWindow.followSession(event.payload);
    events.send(event);
  };
  const tellChanged = (payload: ClipRecord) => events.send({ type: "clip-updated", payload });
  const tellStatus = async () => {
    const status = backend.getStatus();
    events.send({ type: "native-status", payload: status });
    // On macOS only the helper knows what it may record.
    if (status.health === "ready")
      events.send({ type: "permissions", payload: await permissions.snapshot() });
  };
  const tellRemoved = (ids: string[]) => {
    for (const id of ids) media.work.stop(id);
    events.send({ type: "clips-removed", payload: { ids } });
    events.notify({
      level: "warning",
      title: CLIPS_REMOVED_NOTICE_TITLE,
      message: clipsRemovedNoticeMessage(ids.length, vault.shownRoot()),
    });
  };
  // Each event of the capture controller reaches them in this order.
  const listeners = [exporter.followCapture, forward];
  for (const listener of listeners) controller.on("event", listener);
  // Stays until the end: the trade that a quit finishes is uploaded by the next start.
  controller.on("event", (event) => uploadRecording(services, event, exporter.isExporting));
  const aroundSession = (session: string) => {
    if (session === "arming" || session === "idle") void media.adoptLeftBehind();
    if (controller.isSessionOver) exporter.exportLeftBehind();
  };
  controller.on("session", aroundSession);
  void store.whole.then(() => exporter.exportLeftBehind());
  clips.on("changed", tellChanged);
  remote?.on("event", forward);
  account?.cloudQueues.on("project-saved", projects.changed);
  backend.on("status", tellStatus);
  reconciler.on("removed", tellRemoved);

  return () => {
    events.dispose();
    media.work.stopAll();
    upkeep?.stop();
    account?.cloudQueues.off("project-saved", projects.changed);
    for (const listener of listeners) controller.off("event", listener);
    controller.off("session", aroundSession);
    clips.off("changed", tellChanged);
    backend.off("status", tellStatus);
    reconciler.off("removed", tellRemoved);
    stopAccount();
    stopAnswering();
  };
}
