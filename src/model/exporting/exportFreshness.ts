import type { ClipRecord, ExportOrigin, ExportOutcome } from "../clip.ts";
import { effectiveEdit } from "../effectiveEdit.ts";
import type { ClipLayout } from "../layouts/layout.ts";
import { hasCameraBox } from "../layouts/layoutCamera.ts";
import { tradesOf } from "../trades.ts";

/** The layout that the clip's last file shows, whichever its edit names; null for none. */
export function layoutIdOfFile({ lastExport, layoutId }: ClipRecord): string | null {
  // Earlier builds noted the last export's layout on the clip itself.
  const { layoutId: noted = layoutId ?? null } = lastExport ?? {};
  return noted;
}

/** The versions that an export through this layout is made from. Two computers have two clocks: only equal ones are the same. */
export const versionsIn = (
  clip: ClipRecord,
  layout: Pick<ClipLayout, "updatedAt"> | undefined,
): NonNullable<ExportOutcome["madeFrom"]> => ({
  edit: clip.userEdit?.updatedAt,
  layout: layout?.updatedAt,
  symbol: tradesOf(clip)
    .map(({ symbol }) => symbol)
    .join(),
});

/** Whether the clip was changed since its last export, or the file may show what was taken out. */
export const clipNeedsExport = (clip: ClipRecord, layouts: readonly ClipLayout[]): boolean =>
  // After a failure nobody knows what the file shows.
  !clip.lastExport || clip.status !== "ready" || isOutdated(clip.lastExport, clip, layouts);

/** Whether the clip was changed since this video of it was made, or the video may show what was taken out. */
export function isOutdated(
  exported: ExportOrigin,
  clip: ClipRecord,
  layouts: readonly ClipLayout[],
): boolean {
  const { layoutId = clip.layoutId, madeFrom, withoutCamera } = exported;
  const { camera } = effectiveEdit(clip);
  const layout = layouts.find(({ id }) => id === layoutId);
  if (layoutId && !layout) return true;
  // Earlier builds drew a camera that the user had taken out in the layout's own box.
  if (clip.webcamPath && camera?.hidden && hasCameraBox(layout) && !withoutCamera) return true;

  if (madeFrom) {
    const { edit, layout: design, symbol } = versionsIn(clip, layout);
    const isRenamed = madeFrom.symbol !== symbol && showsSymbol(clip, layout);
    return madeFrom.edit !== edit || madeFrom.layout !== design || isRenamed;
  }
  // Earlier builds noted only when they read the clip, or even only when they were done.
  const startedAt = exported.startedAt
    ? Date.parse(exported.startedAt)
    : Date.parse(exported.completedAt) - exported.encodeSeconds * 1000;
  const changes = [
    clip.userEdit?.updatedAt,
    layout?.updatedAt,
    ...(showsSymbol(clip, layout) ? tradesOf(clip).map(({ symbolEditedAt }) => symbolEditedAt) : []),
  ];
  return changes.some((time) => time && !(Date.parse(time) <= startedAt));
}

const showsSymbol = ({ userEdit }: ClipRecord, layout: ClipLayout | undefined): boolean =>
  layout?.elements.some(({ kind, hidden }) => kind === "symbol" && !hidden) ||
  (userEdit?.overlays.some(({ text }) => /\{symbol\}/i.test(text)) ?? false);
