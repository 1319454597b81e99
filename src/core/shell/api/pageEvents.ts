import { existsSync } from "node:fs";
import { type DesktopEvent, type DesktopNotice, IPC } from "#contract/desktopApi.ts";
import type { ClipStore } from "#core/library/index.ts";
import type { Shell } from "#desktop/shell.ts";
import { CornerWindow } from "../windows/cornerWindow.ts";
import type { MainWindow } from "../windows/mainWindow.ts";
import { mayUse } from "./cloudClips.ts";
import type { Services } from "./services.ts";

/** The core's voice: tells the page what happened, and the screen's corner while the main window is hidden. */
export class PageEvents {
  private readonly corner: CornerWindow;

  constructor(
    private readonly shell: Shell,
    private readonly mainWindow: MainWindow,
    private readonly store: Pick<ClipStore, "getListedClip">,
    private readonly account: Services["account"],
  ) {
    this.corner = new CornerWindow(shell);
  }

  send(event: DesktopEvent): void {
    const window = this.mainWindow.current;
    if (!window || this.isAboutHiddenClip(event)) return;
    window.send(IPC.event, event);
    if (window.isVisible()) this.corner.close();
    else if (event.type === "notice") this.showInCorner(event.payload);
  }

  notify(notice: DesktopNotice): void {
    this.send({ type: "notice", payload: notice });
  }

  dispose(): void {
    this.corner.close();
  }

  private isAboutHiddenClip({ type, payload }: DesktopEvent): boolean {
    if (type === "clip-created" || type === "clip-updated") return !mayUse(this.account, payload);
    return (
      "clipId" in payload &&
      payload.clipId !== undefined &&
      !mayUse(this.account, this.store.getListedClip(payload.clipId))
    );
  }

  private showInCorner({ clipId, ...notice }: DesktopNotice): void {
    this.corner.show(clipId === undefined ? notice : { ...notice, open: () => this.openClip(clipId) });
  }

  private openClip(id: string): void {
    const { status, exportPath } = this.store.getListedClip(id) ?? {};
    // Until an export is done, the file is that of the one before.
    if (status === "ready" && exportPath && existsSync(exportPath)) this.shell.revealInFolder(exportPath);
    else this.mainWindow.show();
  }
}
