import type { DesktopNotice } from "#contract/desktopApi.ts";
import type {
  CaptureBackend,
  CaptureController,
  PermissionService,
  WebcamRecorder,
} from "#core/capture/index.ts";
import type { ClipReconciler, ClipStore, ClipVault, LayoutStore } from "#core/library/index.ts";
import type { RenderService } from "#core/render/index.ts";
import type { Shell } from "#desktop/shell.ts";
import type { MainWindow } from "../mainWindow.ts";
import type { CapturePanels } from "../panels.ts";

/** What start-up has built and the page's requests are answered with. */
export interface Services {
  shell: Shell;
  mainWindow: MainWindow;
  store: ClipStore;
  layouts: LayoutStore;
  vault: ClipVault;
  reconciler: ClipReconciler;
  backend: CaptureBackend;
  permissions: PermissionService;
  camera: WebcamRecorder;
  controller: CaptureController;
  renderer: RenderService;
  ffprobePath: string;
  panels: CapturePanels;
  /** What start-up has to say, told once the page listens. */
  startupNotices: readonly DesktopNotice[];
}
