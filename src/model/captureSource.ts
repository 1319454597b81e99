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

/** A number alone says little: once a window is closed, the system may give its number to one of another program. */
export const isSameSource = (one: SelectedSource, other: SelectedSource): boolean =>
  (["id", "kind", "processId", "appName"] as const).every((fact) => one[fact] === other[fact]);

/**
 * The source of an earlier session. A program that was started anew has other windows: then its title tells, or what that
 * has besides the price.
 */
export function findSavedSource<Source extends SelectedSource>(
  sources: readonly Source[],
  saved: SelectedSource | undefined,
): Source | undefined {
  if (!saved) return undefined;
  const same = sources.find((source) => isSameSource(source, saved));
  if (same?.processId !== undefined) return same;
  const titleOf = ({ kind, name }: SelectedSource) =>
    kind === "screen" ? name : name.replace(/[^\p{L}]+/gu, " ").trim();
  const alike = sources.filter(
    (source) =>
      source.kind === saved.kind && source.appName === saved.appName && titleOf(source) === titleOf(saved),
  );
  return alike.find(({ id }) => id === saved.id) ?? (alike.length === 1 ? alike[0] : undefined);
}
