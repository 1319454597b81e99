import { join } from "node:path";
import type { CaptureSource } from "#contract/capture.ts";
import {
  type CaptureRegionPreset,
  REGION_LINES,
  type RegionDrag,
  type RegionGesture,
  type RegionIntent,
  type RegionPageUpdate,
} from "#contract/panels.ts";
import type { Shell } from "#desktop/shell.ts";
import { type CaptureRegion, regionIn } from "#model/captureRegion.ts";
import { formatRegionRatio, type Rect, type Size } from "#model/geometry.ts";
import { type CaptureSurface, partInSight, surfaceForNativeSource } from "../captureSurface.ts";
import { regionDocument } from "../documents.ts";
import { type FocusOutcome, focusCaptureSource } from "../focusCaptureSource.ts";
import { reloadAfterCrash } from "../pageRevival.ts";
import {
  DRAG_MAX_MS,
  holds,
  LastInteraction,
  type PanelSetup,
  PanelWindow,
  POINTER_POLL_MS,
} from "../panelWindow.ts";
import { PanelTour } from "../tour/panelTour.ts";
import { REGION_TUTORIAL } from "../tour/tours.ts";
import {
  applyRegionPreset,
  drawRegion,
  formatRegionSize,
  fractionToRegion,
  moveRegionTo,
  type Point,
  PRESET_CHIPS,
  presetAspect,
  presetRegion,
  regionRectEquals,
  regionToFraction,
  resizeRegion,
  roundRegionRect,
} from "./geometry.ts";
import { parseRegionDrag, parseRegionIntent } from "./messages.ts";

const INTERACTION_GRACE_MS = 2000;
/** They work from anywhere: the picker takes no keys of its own, and the main window is hidden meanwhile. */
const KEYS = { Escape: "cancelled", Enter: "confirmed" } as const;

export interface RegionPickOptions {
  /** The operating system that listed the source. */
  platform?: string;
  /** A stored region, as fractions of the source. */
  initial?: CaptureRegion;
  /** A picture of the source, for a desktop whose windows cannot be seen through. */
  still?: string;
  /** What became of bringing the source forward, when the caller has done it. */
  focusOutcome?: FocusOutcome;
}

export type RegionPick =
  | {
      status: "confirmed";
      /** As fractions of the source. */
      region: CaptureRegion;
      preset: CaptureRegionPreset;
      rect: Rect;
      surface: CaptureSurface;
      focus: FocusOutcome;
    }
  | { status: "cancelled"; focus: FocusOutcome }
  | { status: "unavailable"; reason: string; focus: FocusOutcome };

interface RegionDragInFlight {
  gesture: RegionGesture;
  /** The rectangle when the drag began. */
  base: Rect;
  /** The press; also the corner from which a new rectangle is drawn. */
  anchor: Point;
  /** The system's cursor drives the drag, not what the page tells. */
  tracking: boolean;
  startedAt: number;
}

/** One opened picker: its window, and the rectangle as the trader has it now. */
interface Framing {
  panel: PanelWindow;
  surface: CaptureSurface;
  inSight: Rect;
  focus: FocusOutcome;
  /** The stored region. */
  initial?: CaptureRegion;
  rect: Rect;
  preset: CaptureRegionPreset;
  drag?: RegionDragInFlight;
  loaded: boolean;
  lastPushed: string;
  poll: NodeJS.Timeout;
  heldKeys: string[];
  settle: (pick: RegionPick) => void;
}

/** Lets the trader frame the part of a window or screen that a session records. One picker is open at a time. */
export class CaptureRegionPicker {
  private readonly interaction = new LastInteraction();
  private readonly tour: PanelTour;
  private captureEnabled: boolean;
  private open?: Framing;
  /** Moves on with every pick: one that is still bringing its source forward is overtaken by a later one. */
  private picks = 0;

  constructor(
    private readonly shell: Shell,
    { tutorialAccountId, captureEnabled }: PanelSetup,
  ) {
    this.captureEnabled = captureEnabled;
    this.tour = new PanelTour(
      tutorialAccountId,
      join(shell.folder("userData"), "velmora-region-tutorials.json"),
      REGION_TUTORIAL,
    );
  }

  get isOpen(): boolean {
    return this.open !== undefined;
  }

  wasRecentlyInteractedWith(withinMs = INTERACTION_GRACE_MS): boolean {
    return this.interaction.isWithin(withinMs);
  }

  setCaptureEnabled(enabled: boolean): void {
    if (enabled === this.captureEnabled) return;
    this.captureEnabled = enabled;
    this.open?.panel.window.setContentProtection(!enabled);
  }

  /** Never fails. */
  async pick(
    source: CaptureSource,
    { platform = this.shell.info.platform, initial, still, focusOutcome }: RegionPickOptions = {},
  ): Promise<RegionPick> {
    this.close("cancelled");
    const number = ++this.picks;
    const focus = focusOutcome ?? (await focusCaptureSource(source, { platform }));
    if (number !== this.picks) return { status: "cancelled", focus };
    const surface = surfaceForNativeSource(
      source,
      this.shell.displays(),
      platform,
      (rect) => this.shell.physicalToPoints?.(rect) ?? rect,
    );
    if (!surface)
      return {
        status: "unavailable",
        reason:
          "The capture helper did not report bounds for this source, so Velmora cannot place a region picker over it. Capture will use the whole source.",
        focus,
      };
    return new Promise((settle) =>
      this.frame(regionDocument(source.name, still), surface, focus, initial, settle),
    );
  }

  destroy(): void {
    this.picks++;
    this.close("cancelled");
  }

  private frame(
    page: string,
    surface: CaptureSurface,
    focus: FocusOutcome,
    initial: CaptureRegion | undefined,
    settle: Framing["settle"],
  ): void {
    const { x, y, width, height } = surface.bounds;
    const panel = new PanelWindow(this.shell, {
      title: "Velmora capture region",
      bounds: { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) },
      movable: false,
      captureEnabled: this.captureEnabled,
      lines: {
        [REGION_LINES.tutorial]: (action) => {
          if (!this.tour.press(action)) return;
          this.interaction.note();
          this.push(true);
        },
        [REGION_LINES.intent]: (body) => this.hearIntent(parseRegionIntent(body)),
        [REGION_LINES.drag]: (body) => this.hearDrag(parseRegionDrag(body)),
      },
    });
    const preset = "full";
    const framing: Framing = {
      panel,
      surface,
      inSight: partInSight(surface.bounds, this.shell.displays()),
      focus,
      initial,
      rect: restoredRect(initial, surface.bounds) ?? presetRegion(preset, surface.bounds),
      preset,
      loaded: false,
      lastPushed: "",
      poll: setInterval(() => this.followPointer(), POINTER_POLL_MS),
      heldKeys: Object.entries(KEYS).flatMap(([key, status]) => {
        // Enter may still be down from the press that opened the picker.
        const act = () => (panel.window.isVisible() || status === "cancelled") && this.close(status);
        return this.shell.registerShortcut(key, act) ? key : [];
      }),
      settle,
    };
    framing.poll.unref();
    this.open = framing;
    panel.window.on("load-finished", () => {
      framing.loaded = true;
      this.push(true);
    });
    panel.window.on("closed", () => {
      if (this.open === framing) this.close("cancelled");
    });
    const load = () => void panel.window.loadDocument(page).catch(() => {});
    reloadAfterCrash(panel.window, "region picker", load);
    load();
  }

  private close(status: "confirmed" | "cancelled"): void {
    const framing = this.open;
    if (!framing) return;
    this.open = undefined;
    clearInterval(framing.poll);
    for (const key of framing.heldKeys) this.shell.unregisterShortcut(key);
    const { panel, focus, settle } = framing;
    if (!panel.window.isDestroyed()) panel.window.destroy();
    settle(status === "cancelled" ? { status, focus } : confirmed(framing));
  }

  private hearIntent(intent: RegionIntent | undefined): void {
    if (!intent || !this.open) return;
    this.interaction.note();
    if (intent.type !== "preset") {
      this.close(intent.type === "confirm" ? "confirmed" : "cancelled");
      return;
    }
    const { rect, surface } = this.open;
    this.open.preset = intent.preset;
    this.open.rect = applyRegionPreset(rect, intent.preset, surface.bounds);
    this.push();
  }

  private hearDrag(line: RegionDrag | undefined): void {
    const framing = this.open;
    if (!line || !framing) return;
    this.interaction.note();
    switch (line.phase) {
      case "start": {
        // The page tells where the press was. The cursor has moved on since.
        const anchor = { x: line.x, y: line.y };
        framing.drag = {
          gesture: line.gesture,
          base: { ...framing.rect },
          anchor,
          tracking: framing.panel.cursor() !== undefined,
          startedAt: Date.now(),
        };
        framing.panel.takePointer(true);
        // A click on the shade already draws a new rectangle.
        if (line.gesture === "draw") this.applyGesture(anchor);
        this.push();
        return;
      }
      case "move":
        if (framing.drag && !framing.drag.tracking) this.applyGesture(line);
        return;
      case "end":
        framing.drag = undefined;
        this.push();
    }
  }

  private applyGesture(pointer: Point): void {
    const framing = this.open;
    if (!framing?.drag) return;
    const rect = draggedRect(framing.drag, pointer, framing.surface.bounds, presetAspect(framing.preset));
    if (regionRectEquals(rect, framing.rect)) return;
    framing.rect = rect;
    this.push();
  }

  private followPointer(): void {
    const framing = this.open;
    if (!framing) return;
    const { panel, drag, surface } = framing;
    const cursor = panel.cursor();
    if (!drag) panel.takePointer(cursor !== undefined && holds({ ...surface.bounds, x: 0, y: 0 }, cursor));
    else if (Date.now() - drag.startedAt > DRAG_MAX_MS) {
      framing.drag = undefined;
      this.push();
    } else {
      panel.takePointer(true);
      if (drag.tracking && cursor) this.applyGesture(cursor);
    }
  }

  /** Draws the page anew when something changed; the first drawing uncovers the window. */
  private push(force = false): void {
    const framing = this.open;
    if (!framing?.loaded) return;
    this.tour.noteDrawn();
    const { panel, surface, rect, preset, drag } = framing;
    const { width, height } = surface.bounds;
    const update: RegionPageUpdate = {
      rect: roundRegionRect(rect),
      size: { width, height },
      inSight: framing.inSight,
      preset,
      presets: PRESET_CHIPS,
      sizeLabel: formatRegionSize(rect, surface.scaleFactor),
      ratioLabel: formatRegionRatio(rect),
      dragging: drag !== undefined,
      tutorial: drag ? null : (this.tour.current() ?? null),
    };
    const text = JSON.stringify(update);
    if (!force && text === framing.lastPushed) return;
    framing.lastPushed = text;
    panel.window.run(`velmoraRegionUpdate(${text})`).then(
      () => {
        if (this.open === framing && !panel.window.isVisible()) panel.window.showInactive();
      },
      () => {},
    );
  }
}

const restoredRect = (region: CaptureRegion | undefined, size: Size): Rect | undefined =>
  region && fractionToRegion(regionIn(region, size), size);

function confirmed({ initial, rect, surface, preset, focus }: Framing): RegionPick {
  const { width, height } = surface.bounds;
  const fractions = regionToFraction(rect, surface.bounds);
  const before = restoredRect(initial, surface.bounds);
  // Framed anew in a small window, it would leave out as large a share of the next large one.
  const isSame = before && initial?.framedIn && regionRectEquals(rect, before);
  const region = isSame ? initial : fractions && { ...fractions, framedIn: { width, height } };
  if (region) return { status: "confirmed", region, preset, rect, surface, focus };
  const reason = "The source size was no longer usable when the region was confirmed.";
  return { status: "unavailable", reason, focus };
}

function draggedRect(
  { gesture, base, anchor }: RegionDragInFlight,
  pointer: Point,
  size: Size,
  aspect: number | undefined,
): Rect {
  if (gesture === "move")
    return moveRegionTo(base, base.x + pointer.x - anchor.x, base.y + pointer.y - anchor.y, size);
  if (gesture === "draw") return drawRegion(anchor, pointer, size, { aspect });
  return resizeRegion(base, gesture, pointer, size, { aspect });
}
