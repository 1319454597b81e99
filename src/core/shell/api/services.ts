import type { DesktopNotice } from "#contract/desktopApi.ts";
import type {
  CaptureBackend,
  CaptureController,
  PermissionService,
  WebcamRecorder,
} from "#core/capture/index.ts";
import type { RemoteClipLibrary } from "#core/cloud/index.ts";
import type { ClipChanges, ClipReconciler, ClipStore, ClipVault, LayoutStore } from "#core/library/index.ts";
import type { AccountGraph } from "#core/online/index.ts";
import type { RenderService } from "#core/render/index.ts";
import type { Shell } from "#desktop/shell.ts";
import type { RoomForWork } from "../roomForWork.ts";
import type { SparePreviews } from "../sparePreviews.ts";
import type { MainWindow } from "../windows/mainWindow.ts";
import type { CapturePanels } from "../windows/panels.ts";

/** What start-up has built and the page's requests are answered with. */
export interface Services {
  shell: Shell;
  mainWindow: MainWindow;
  store: ClipStore;
  /** Every change of a stored clip goes through here. */
  clips: ClipChanges;
  /** Absent when the account layer did not start; there whether or not anybody is signed in. */
  account?: AccountGraph;
  /** There whenever `account` is. */
  remote?: RemoteClipLibrary;
  layouts: LayoutStore;
  vault: ClipVault;
  reconciler: ClipReconciler;
  backend: CaptureBackend;
  permissions: PermissionService;
  camera: WebcamRecorder;
  controller: CaptureController;
  renderer: RenderService;
  previews: SparePreviews;
  room: RoomForWork;
  panels: CapturePanels;
  /** What start-up has to say, told once the page listens and it is known: some of it takes until all clips are read. */
  startupNotices: readonly Promise<DesktopNotice | undefined>[];
}
