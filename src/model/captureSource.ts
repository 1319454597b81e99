import type { SelectedSource } from "./settings.ts";

const SOURCE_ID = /^(window|screen):(\d+)$/;

/** The id under which the capture helper knows the source: "window:<n>" or "screen:<n>". */
export function resolveNativeCaptureSourceId(
  source: Pick<SelectedSource, "id" | "kind" | "nativeWindowId">,
  platform: string,
): string {
  const [, kind, number] = SOURCE_ID.exec(source.id) ?? [];
  if (kind && kind !== source.kind)
    throw new TypeError(`Capture source type ${source.kind} does not match its ID (${source.id}).`);
  const native = source.nativeWindowId ?? (number === undefined ? Number.NaN : Number(number));
  if (isNativeNumber(native, source.kind, platform)) return `${source.kind}:${native}`;
  const remedy =
    source.kind === "screen"
      ? "Refresh the source list so Velmora can resolve the display ID."
      : "Refresh the source list and choose the live window again.";
  throw new TypeError(`Capture source ${source.id} has no valid native ID. ${remedy}`);
}

/** Only Windows numbers its screens from 0. */
export const isNativeNumber = (number: number, kind: "window" | "screen", platform: string): boolean =>
  Number.isSafeInteger(number) && (number > 0 || (number === 0 && kind === "screen" && platform === "win32"));

/** A window of TradingView, or one whose title reads like a chart's: "ES1! 5 812.25 ▲ +0.42%". */
export function isTradingViewWindow(
  source: Pick<SelectedSource, "kind" | "name" | "appName" | "bundleId">,
): boolean {
  if (source.kind !== "window") return false;
  const owner = `${source.bundleId ?? ""} ${source.appName ?? ""}`.toLowerCase();
  return (
    owner.includes("tradingview") ||
    /\btradingview\b/i.test(source.name) ||
    (/[▲▼]/.test(source.name) && source.name.includes("%"))
  );
}
