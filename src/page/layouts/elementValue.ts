/*
 * Works out what a layout element shows for a clip at a given second. The caption depends on the
 * element alone, and the value and its tone on the element's kind, the clip and, for some kinds,
 * the time. Where a figure is missing, a reason mostly takes its place, so that no number is made
 * up.
 */
import type { ClipRecord, ProtectiveLevel } from "#model/clip.ts";
import type { LayoutElement } from "#model/layout.ts";
import {
  formatDuration,
  formatPnl,
  pnlSampleAt,
  signedQuantityLabel,
  tone,
  type ValueTone,
} from "../logic/formats.ts";
import { elementCaption } from "../logic/layoutDocument.ts";

/** What a readout of a layout shows for a clip at a moment. */
export interface ElementValue {
  caption?: string;
  /** Absent when there is nothing real to show. */
  value?: string;
  tone: ValueTone | "neutral";
  /**
   * An empty symbol, the chart and the webcam have neither a value nor a reason.
   */
  absentReason?: string;
}

export function resolveElementValue(
  element: LayoutElement,
  clip: ClipRecord | undefined,
  atSeconds: number,
): ElementValue {
  return { caption: elementCaption(element), ...readout(element, clip, atSeconds) };
}

function readout(
  { kind, text }: LayoutElement,
  clip: ClipRecord | undefined,
  atSeconds: number,
): Omit<ElementValue, "caption"> {
  // Text is handled before the check for a clip, since it needs none.
  if (kind === "text") {
    const value = text?.trim();
    return value
      ? { value, tone: "neutral" }
      : { tone: "neutral", absentReason: "This text element is empty." };
  }
  if (!clip) {
    return { tone: "neutral", absentReason: "No clip is in context, so nothing real can be shown here." };
  }
  switch (kind) {
    case "symbol":
      return { value: clip.symbol || undefined, tone: "neutral" };
    case "side":
      return clip.side === "long" ? { value: "LONG", tone: "up" } : { value: "SHORT", tone: "down" };
    case "quantity":
      return { value: signedQuantityLabel(clip), tone: "neutral" };
    case "elapsed":
      // Past the end the time stands still: at second 95 of a 90 second clip, 90 seconds are
      // shown.
      return { value: formatDuration(Math.min(atSeconds, clip.durationSeconds)), tone: "neutral" };
    case "finalPnl":
      // A P&L of 0 is finite and counts as a value. A missing one or NaN does not.
      return Number.isFinite(clip.pnl)
        ? { value: formatPnl(clip.pnl, clip.pnlUnit), tone: tone(clip.pnl) }
        : { tone: "flat", absentReason: "No P&L was read off the chart for this trade." };
    case "unrealizedPnl": {
      const sample = pnlSampleAt(clip, atSeconds);
      if (sample) return { value: formatPnl(sample.pnl, sample.unit), tone: tone(sample.pnl) };
      return {
        tone: "flat",
        absentReason: clip.pnlTimeline?.length
          ? "The first P&L reading of this trade comes later than the current position."
          : "No P&L samples were recorded while this position was open.",
      };
    }
    case "takeProfit":
      return level(clip.takeProfit, "No take-profit was visible on the chart for this trade.");
    case "stopLoss":
      return level(clip.stopLoss, "No stop-loss was visible on the chart for this trade.");
    case "chart":
    case "webcam":
      return { tone: "neutral" };
  }
}

/**
 * Shared by both protective levels. A level of 0 is shown like any other number.
 */
const level = (read: ProtectiveLevel | undefined, absentReason: string): Omit<ElementValue, "caption"> =>
  read && Number.isFinite(read.value)
    ? { value: formatPnl(read.value, read.unit), tone: "neutral" }
    : { tone: "flat", absentReason };
