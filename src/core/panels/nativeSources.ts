/*
 * Turns the helper's untyped listing into typed capture sources and, in a separate step, puts them
 * in order. An entry is dropped when it is no record or its id yields no accepted number; its
 * other fields fall back to a default or to undefined. Sorting returns a new array and leaves the
 * given one alone.
 */
import type { CaptureSource } from "#contract/capture.ts";
import { isNativeNumber, isTradingViewWindow } from "#model/captureSource.ts";
import { isRecord } from "#model/isRecord.ts";

/**
 * Anchored at both ends, so "window:7:1" is refused instead of being read as window 7.
 */
export const SOURCE_ID = /^(window|screen):(\d+)$/;
const TRADINGVIEW_BUNDLE_ID = "com.tradingview.tradingviewapp.desktop";
/**
 * Typed as unknown so that `includes` takes an unchecked value, while `satisfies` still holds the
 * entries to the contract.
 */
const DISCOVERIES: readonly unknown[] = [
  "win32-enumwindows",
  "win32-enumdisplaymonitors",
  "coregraphics",
] satisfies CaptureSource["discovery"][];

/** What the capture helper listed, without entries that lack a usable number: sources are recorded by that. */
export function parseNativeSources(value: unknown, platform: string): CaptureSource[] {
  // A refused entry becomes an empty array, which `flatMap` flattens away. Anything but an array
  // gives an empty list.
  return Array.isArray(value) ? value.flatMap((entry) => parseSource(entry, platform) ?? []) : [];
}

function parseSource(entry: unknown, platform: string): CaptureSource | undefined {
  if (!isRecord(entry)) return;
  const [id, kind, digits] = SOURCE_ID.exec(text(entry.id) ?? "") ?? [];
  // The pattern already limits the kind; comparing it here narrows the type from string to the two
  // literals.
  if (!id || (kind !== "window" && kind !== "screen")) return;
  const nativeWindowId = Number(digits);
  if (!isNativeNumber(nativeWindowId, kind, platform)) return;
  const { x, y, width, height, discovery } = entry;
  return {
    id,
    kind,
    name: text(entry.name) || `${kind} ${nativeWindowId}`,
    appName: text(entry.appName),
    bundleId: text(entry.bundleId),
    nativeWindowId,
    processId: finite(entry.processId),
    bounds: { x: finite(x) ?? 0, y: finite(y) ?? 0, width: finite(width) ?? 0, height: finite(height) ?? 0 },
    boundsCoordinateSpace: text(discovery)?.startsWith("win32") ? "physical-pixels" : "points",
    displayId: finite(entry.displayId),
    isCapturable: entry.isCapturable === true,
    isOnScreen: flag(entry.isOnScreen),
    isActive: flag(entry.isActive),
    discovery: DISCOVERIES.includes(discovery)
      ? (discovery as CaptureSource["discovery"])
      : "screencapturekit",
  };
}

const text = (value: unknown) => (typeof value === "string" ? value : undefined);
const flag = (value: unknown) => (typeof value === "boolean" ? value : undefined);
/**
 * Refuses NaN, Infinity and numeric text alike, so a width of "3" ends up as 0 in the bounds.
 */
const finite = (value: unknown) => (typeof value === "number" && Number.isFinite(value) ? value : undefined);

/** TradingView first, then windows, then what can be captured, then by name. */
export function sortSources(sources: readonly CaptureSource[], platform: string): CaptureSource[] {
  const isChart = (source: CaptureSource) =>
    platform === "win32" ? isTradingViewWindow(source) : source.bundleId === TRADINGVIEW_BUNDLE_ID;
  // Makes a comparator that moves matches forward: if only `b` matches, 1 - 0 = 1 puts it before
  // `a`. Both or neither gives 0, and `||` passes on to the next criterion.
  const first = (holds: (source: CaptureSource) => boolean) => (a: CaptureSource, b: CaptureSource) =>
    Number(holds(b)) - Number(holds(a));
  return sources.toSorted(
    (a, b) =>
      first(isChart)(a, b) ||
      first((source) => source.kind === "window")(a, b) ||
      first((source) => source.isCapturable)(a, b) ||
      a.name.localeCompare(b.name, undefined, { sensitivity: "base" }),
  );
}
