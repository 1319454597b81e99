import { EventEmitter } from "node:events";
import { join } from "node:path";
import type { DesktopEvent } from "#contract/desktopApi.ts";
import {
  OVERLAY_LINES,
  type OverlayIntent,
  type OverlayPageUpdate,
  type OverlayViewModel,
} from "#contract/panels.ts";
import type { Shell } from "#desktop/shell.ts";
import { overlayDocument } from "../documents.ts";
import { reloadAfterCrash } from "../pageRevival.ts";
import type { PanelSetup } from "../panelWindow.ts";
import { PanelTour } from "../tour/panelTour.ts";
import { OVERLAY_TUTORIAL } from "../tour/tours.ts";
import { parseDragMessage, parseIntent, parseOverlayRects } from "./messages.ts";
import { PillWindow } from "./pillWindow.ts";
import {
  clipStateFromRecord,
  type OverlayClipState,
  type OverlayState,
  overlayModel,
  overlayRowGroups,
} from "./viewModel.ts";

const INTERACTION_GRACE_MS = 1500;
const CLIP_NOTICE_MS = 6000;

/**
 * The status pill: floats over the chart while a capture session runs, shows its state and carries its controls. What
 * the trader asks for is emitted as "intent".
 */
export class StatusOverlay extends EventEmitter<{ intent: [OverlayIntent] }> {
  private readonly pill: PillWindow;
  private readonly tour: PanelTour;
  private lastState: OverlayState = {};
  /** What the page shows or is about to show; absent while the pill is hidden. */
  private pending?: OverlayViewModel;
  private loaded = false;
  private clip?: OverlayClipState;
  private clipTimer?: NodeJS.Timeout;
  private popover?: "settings" | "levels";
  private tutorialOpen = false;
  private captureEnabled: boolean;
  /** Moves on with every hiding: a drawing that completes later must not bring the window back. */
  private timesHidden = 0;
  /**
   * The update that was last sent to the page, so that none is sent twice. It is forgotten with every press: the page has
   * then already drawn what it expects to follow, and must be told what really holds, even if that has not changed.
   */
  private lastDrawn = "";

  constructor(shell: Shell, { tutorialAccountId, captureEnabled }: PanelSetup) {
    super();
    const userData = shell.folder("userData");
    this.captureEnabled = captureEnabled;
    this.tour = new PanelTour(
      tutorialAccountId,
      join(userData, "velmora-overlay-tutorials.json"),
      OVERLAY_TUTORIAL,
    );
    this.pill = new PillWindow(shell, join(userData, "velmora-overlay-position.json"), {
      captureEnabled: this.captureEnabled,
      lines: {
        [OVERLAY_LINES.tutorial]: (action) => this.hearTutorial(action),
        [OVERLAY_LINES.intent]: (body) => this.hearIntent(parseIntent(body)),
        [OVERLAY_LINES.rect]: (body) => {
          const rects = parseOverlayRects(body);
          if (rects) this.pill.setPointerRects(rects);
        },
        [OVERLAY_LINES.drag]: (body) => {
          const drag = parseDragMessage(body);
          if (drag) this.pill.followDrag(drag);
        },
      },
    });
    this.window.on("load-finished", () => {
      this.loaded = true;
      this.lastDrawn = "";
      this.draw();
    });
    reloadAfterCrash(this.window, "pill", () => this.load());
    this.load();
  }

  private load(): void {
    this.loaded = false;
    this.window.loadDocument(overlayDocument()).catch(() => {});
  }

  private get window() {
    return this.pill.window;
  }

  get isPointerInteractive(): boolean {
    return this.pill.isPointerInteractive;
  }
  get isDragging(): boolean {
    return this.pill.isDragging;
  }
  wasRecentlyInteractedWith(withinMs = INTERACTION_GRACE_MS): boolean {
    return this.pill.interaction.isWithin(withinMs);
  }

  /** An absent trade or notice stays as it was. */
  update(state: OverlayState): void {
    if (this.window.isDestroyed()) return;
    const { overlayCaptureEnabled = this.captureEnabled } = state;
    if (overlayCaptureEnabled !== this.captureEnabled) {
      this.captureEnabled = overlayCaptureEnabled;
      this.window.setContentProtection(!overlayCaptureEnabled);
    }
    const { levelsNotice = this.lastState.levelsNotice, trade = this.lastState.trade } = state;
    this.lastState = { ...state, levelsNotice, trade };
    if (state.phase === "in-trade") this.dropClip();
    this.render();
  }

  applyEvent({ type, payload }: DesktopEvent): void {
    if (type !== "clip-created" && type !== "clip-updated") return;
    // A trade has its record from the exit on. Until the footage is there, its clip is not saved and may yet fail.
    if (payload.status === "raw" && payload.segments.length === 0) return;
    this.showClip(clipStateFromRecord(payload));
    this.render();
  }

  destroy(): void {
    this.removeAllListeners();
    this.dropClip();
    this.pill.destroy();
  }

  /** A rendering clip stays until other news replace it; bad news stay longer than good ones. */
  private showClip(clip: OverlayClipState): void {
    this.dropClip();
    this.clip = clip;
    if (clip.status === "rendering") return;
    this.clipTimer = setTimeout(
      () => {
        this.clip = undefined;
        this.render();
      },
      clip.status === "failed" ? 2 * CLIP_NOTICE_MS : CLIP_NOTICE_MS,
    );
    this.clipTimer.unref();
  }

  private dropClip(): void {
    clearTimeout(this.clipTimer);
    this.clip = undefined;
  }

  private render(): void {
    if (this.window.isDestroyed()) return;
    const model = overlayModel({ ...this.lastState, clip: this.clip });
    if (model.hidden || this.lastState.overlayEnabled === false) {
      this.pending = undefined;
      this.timesHidden++;
      this.lastDrawn = "";
      if (this.window.isVisible()) this.pill.hide();
      // The next session begins with the pill alone.
      if (this.popover) {
        this.openPopover(undefined);
        this.resize();
      }
      return;
    }
    this.pending = model;
    if ((this.tutorial() !== undefined) !== this.tutorialOpen) this.resize();
    else this.draw();
  }

  /** The tour explains the pill while nothing else asks for attention. */
  private tutorial() {
    const quiet = !this.pill.isCollapsed && !this.popover && this.pending?.state === "watching";
    return quiet ? this.tour.current() : undefined;
  }

  private resize(): void {
    this.tutorialOpen = this.tutorial() !== undefined;
    this.pill.fit(this.popover ?? (this.tutorialOpen ? "tour" : "pill"));
    this.draw();
  }

  private draw(): void {
    if (!this.loaded || !this.pending || this.window.isDestroyed()) return;
    this.tour.noteDrawn();
    const update: OverlayPageUpdate = {
      ...this.pending,
      groups: overlayRowGroups(this.pending),
      collapsed: this.pill.isCollapsed,
      settingsOpen: this.popover === "settings",
      levelsOpen: this.popover === "levels",
      tutorial: this.tutorial() ?? null,
    };
    const { timesHidden } = this;
    const text = JSON.stringify(update);
    if (text === this.lastDrawn) return;
    this.lastDrawn = text;
    this.window.run(`velmoraOverlayUpdate(${text})`, { userGesture: true }).then(
      () => {
        const wanted = timesHidden === this.timesHidden && !this.window.isDestroyed();
        if (wanted) this.pill.show();
      },
      () => {
        this.lastDrawn = "";
      },
    );
  }

  private hearTutorial(action: string): void {
    if (!this.tour.press(action)) return;
    this.lastDrawn = "";
    this.pill.interaction.note();
    if (action === "replay") this.openPopover(undefined);
    this.resize();
  }

  /** The pill does its own part first; the rest is for those who listen. */
  private hearIntent(intent: OverlayIntent | undefined): void {
    if (!intent || this.window.isDestroyed()) return;
    this.lastDrawn = "";
    switch (intent.type) {
      case "open-settings":
        this.openPopover("settings");
        this.resize();
        break;
      case "open-levels":
        this.openPopover("levels");
        this.resize();
        break;
      case "close-settings":
      case "open-app":
        if (this.popover === "settings") this.openPopover(undefined);
        this.resize();
        break;
      case "close-levels":
        if (this.popover === "levels") this.openPopover(undefined);
        this.resize();
        break;
      case "reset-position":
        this.pill.resetPosition();
        break;
      case "collapse":
        if (intent.collapsed) this.openPopover(undefined);
        this.pill.fold(intent.collapsed);
        this.resize();
        this.pill.save();
    }
    this.pill.interaction.note();
    this.emit("intent", intent);
  }

  /** Only the levels editor has fields, so only for it the pill takes the keyboard, and gives it back. */
  private openPopover(popover: "settings" | "levels" | undefined): void {
    const hadKeyboard = this.popover === "levels";
    const needsKeyboard = popover === "levels";
    this.popover = popover;
    if (hadKeyboard === needsKeyboard) return;
    this.window.setFocusable(needsKeyboard);
    if (needsKeyboard) this.window.focus();
    else this.window.blur();
  }
}
