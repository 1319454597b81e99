import { setTimeout as pause } from "node:timers/promises";
import type { CaptureOverlayState, CaptureSource, CaptureSourceList } from "#contract/capture.ts";
import type { DesktopEvent, RegionPickResult } from "#contract/desktopApi.ts";
import type { OverlayIntent } from "#contract/panels.ts";
import type { CaptureBackend, CaptureController } from "#core/capture/index.ts";
import { describeError } from "#core/common/index.ts";
import type { ClipStore } from "#core/library/index.ts";
import {
  CaptureRegionPicker,
  CaptureSourceService,
  type FocusOutcome,
  focusCaptureSource,
  type OverlayTradeState,
  StatusOverlay,
} from "#core/panels/index.ts";
import type { Shell } from "#desktop/shell.ts";
import type { CaptureRegion } from "#model/captureRegion.ts";
import type { AppSettings } from "#model/settings.ts";
import { changeSettings } from "../changeSettings.ts";

const ACTIVATE_TIMEOUT_MS = 5000;
const STILL_WIDTH = 1920;
const REDRAW_MS = 300;
const NOT_RAISED = "Windows could not bring the selected window forward. Select it again to retry.";

interface PanelServices {
  shell: Shell;
  backend: CaptureBackend;
  controller: CaptureController;
  store: ClipStore;
  showMainWindow: () => void;
  /** Whose guided tours the panels show. */
  accountId: () => string;
}

/** The windows over the chart and the list of what can be captured, wired to the capture session. */
export class CapturePanels {
  private readonly sources: CaptureSourceService;
  private readonly pill: StatusOverlay;
  private readonly regionPicker: CaptureRegionPicker;

  constructor(private readonly services: PanelServices) {
    const { shell, backend, controller, store, accountId: tutorialAccountId } = services;
    const setup = { tutorialAccountId, captureEnabled: store.getSettings().overlayCaptureEnabled };
    this.sources = new CaptureSourceService(backend);
    this.regionPicker = new CaptureRegionPicker(shell, setup);
    this.pill = new StatusOverlay(shell, setup);
    this.refreshPill();
    this.pill.on("intent", (intent) => void this.carryOut(intent));
    controller.on("event", this.followEvent);
    controller.on("overlay", this.followTrade);
  }

  async listSources(): Promise<CaptureSourceList> {
    const { backend } = this.services;
    if (backend.getStatus().health === "starting") await backend.start();
    return this.sources.listSources();
  }

  thumbnail(sourceId: string, maxWidth: number): Promise<string> {
    return this.sources.thumbnail(sourceId, maxWidth);
  }

  /** Windows must raise the window before it can be framed; elsewhere the picker does so itself. */
  async bringForward(source: CaptureSource): Promise<FocusOutcome | undefined> {
    const { backend } = this.services;
    const { platform } = backend.descriptor;
    if (platform !== "win32") return undefined;
    const outcome = await focusCaptureSource(source, {
      platform,
      activateWindow: (sourceId) => backend.request("activateSource", { sourceId }, ACTIVATE_TIMEOUT_MS),
    });
    if (source.kind === "window" && !outcome.raised) throw new Error(outcome.detail || NOT_RAISED);
    return outcome;
  }

  async pickRegion(
    source: CaptureSource,
    options: { initial?: CaptureRegion; focusOutcome?: FocusOutcome },
  ): Promise<RegionPickResult> {
    const { shell, backend } = this.services;
    const still = shell.hasClearWindows ? undefined : await this.takeStill(source.id);
    return this.regionPicker.pick(source, { ...options, platform: backend.descriptor.platform, still });
  }

  /** The main window has just left the screen: on some desktops the source must first draw again what was covered. */
  private async takeStill(sourceId: string): Promise<string | undefined> {
    await pause(REDRAW_MS);
    return this.thumbnail(sourceId, STILL_WIDTH).catch(() => undefined);
  }

  /** Whether a panel is being used. macOS reports a press on one as if the user had asked for the main window. */
  get isInUse(): boolean {
    const { regionPicker, pill } = this;
    return (
      regionPicker.isOpen ||
      regionPicker.wasRecentlyInteractedWith() ||
      pill.wasRecentlyInteractedWith() ||
      pill.isPointerInteractive ||
      pill.isDragging
    );
  }

  dispose(): void {
    const { controller } = this.services;
    controller.off("event", this.followEvent);
    controller.off("overlay", this.followTrade);
    this.pill.destroy();
    this.regionPicker.destroy();
  }

  private refreshPill(more: { levelsNotice?: string | null; trade?: OverlayTradeState | null } = {}): void {
    const { controller, store } = this.services;
    const { recordMode, preRollSeconds, postRollSeconds, overlayEnabled, overlayCaptureEnabled } =
      store.getSettings();
    this.pill.update({
      ...controller.getStatus(),
      preRollSeconds: recordMode === "rolling" ? preRollSeconds : undefined,
      postRollSeconds,
      overlayEnabled,
      overlayCaptureEnabled,
      ...more,
    });
  }

  private readonly followEvent = (event: DesktopEvent): void => {
    if (event.type === "capture-status") {
      this.refreshPill();
      this.regionPicker.setCaptureEnabled(this.services.store.getSettings().overlayCaptureEnabled);
    } else this.pill.applyEvent(event);
  };

  private readonly followTrade = (overlay: CaptureOverlayState): void =>
    this.refreshPill({ trade: tradeOf(overlay) });

  private async carryOut(intent: OverlayIntent): Promise<void> {
    let levelsNotice: string | null | undefined;
    try {
      levelsNotice = await this.answerIntent(intent);
    } catch (error) {
      console.warn("Overlay intent failed:", describeError(error));
    }
    this.refreshPill({ levelsNotice });
  }

  /** Answers the notice that the pill then shows about its levels: null clears it, undefined keeps the last one. */
  private async answerIntent(intent: OverlayIntent): Promise<string | null | undefined> {
    const { controller, showMainWindow } = this.services;
    switch (intent.type) {
      case "stop":
        await controller.stop();
        break;
      case "open-app":
        showMainWindow();
        break;
      case "set-pre-roll":
        await this.change({ preRollSeconds: intent.seconds });
        break;
      case "set-post-roll":
        await this.change({ postRollSeconds: intent.seconds });
        break;
      case "open-clip":
        await this.openClip(intent.clipId);
        break;
      case "open-levels":
      case "close-levels":
        return null;
      case "set-levels": {
        if (intent.mode === "auto") {
          controller.clearManualLevels();
          return null;
        }
        const { entryPrice, takeProfitPrice, stopLossPrice } = intent;
        const answer = controller.setManualLevels({ entryPrice, takeProfitPrice, stopLossPrice });
        return answer.applied ? null : answer.reason;
      }
    }
    return undefined;
  }

  private change(patch: Partial<AppSettings>): Promise<AppSettings> {
    const { controller } = this.services;
    return changeSettings(this.services, patch, { send: (event) => controller.emit("event", event) });
  }

  private async openClip(clipId: string | undefined): Promise<void> {
    const { shell, store, showMainWindow } = this.services;
    const clip = clipId ? store.getClip(clipId) : undefined;
    const path = clip?.exportPath ?? clip?.rawPath;
    if (!path) return showMainWindow();
    await shell.openPath(path).catch((error) => {
      // The file may have been moved away; the library tells what is left of the clip.
      showMainWindow();
      throw error;
    });
  }
}

function tradeOf(overlay: CaptureOverlayState): OverlayTradeState | null {
  const { mode, tradeStartedAt, ...trade } = overlay;
  if (mode === "idle") return null;
  return { ...trade, openedAt: tradeStartedAt, confirmed: true };
}
