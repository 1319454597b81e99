import { canonicalJson } from "../canonicalJson.ts";
import type { ClipRecord, ExportOrigin, ExportOutcome, ListedClip } from "../clip.ts";
import { roundSeconds } from "../editing/outputTime.ts";
import { commonStretches, effectiveEdit } from "../effectiveEdit.ts";
import { hasDesignOf } from "../layouts/designAge.ts";
import type { ClipLayout } from "../layouts/layout.ts";
import { cameraInExport, composeLayoutForCamera, showsCamera } from "../layouts/layoutCamera.ts";
import { sameData } from "../sameData.ts";
import { shortHash } from "../shortHash.ts";
import { type TypedFacts, tradesOf } from "../trades.ts";
import { hasOtherVoice } from "./voice.ts";

/** The layout that the clip's last file shows, whichever its edit names; null for none. */
export function layoutIdOfFile({ lastExport, layoutId }: ListedClip): string | null {
  // In libraries up to schema 4 the clip itself tells it.
  const { layoutId: noted = layoutId ?? null } = lastExport ?? {};
  return noted;
}

/**
 * The same for two edits, and two designs of the layout, through which a video looks and sounds alike, whenever and
 * wherever they were saved. The ticker is no part of it.
 */
function lookOf(clip: ListedClip, layout: ClipLayout | undefined): string {
  const { aspect, layoutId, plan, camera } = effectiveEdit(clip);
  const { template, userEdit, webcamOffsetSeconds = 0 } = clip;
  const end = roundSeconds(plan?.sourceDurationSeconds || clip.durationSeconds);
  const filmed = { start: Math.max(0, webcamOffsetSeconds), end };
  const { seen, heard } = cameraInExport(clip, camera, layout);
  const cut = plan?.segments ?? [{ start: 0, end, speed: 1 }];
  const look = {
    cut: cut.map(({ start, end, speed }) => [start, end, speed].map(roundSeconds)),
    // The edit's own, which the video may have been made without.
    chosen: { layoutId, template, aspect },
    camera: clip.webcamPath && {
      seen: commonStretches(seen, filmed),
      heard: commonStretches(heard, filmed),
      placement: camera?.placement,
    },
    captions: userEdit?.overlays ?? [],
    regions: userEdit?.elements?.filter(({ kind }) => kind === "region") ?? [],
    design: layout && [
      layout.aspect,
      layout.background,
      composeLayoutForCamera(layout, clip, camera).elements,
    ],
  };
  return shortHash(canonicalJson(look));
}

/** Whether somebody has changed how the clip looks. A merge comes with an edit of its own. */
export const isEdited = (clip: ListedClip): boolean =>
  clip.userEdit !== undefined &&
  clip.userEdit.updatedAt !== clip.merge?.mergedAt &&
  lookOf(clip, undefined) !== lookOf({ ...clip, userEdit: undefined }, undefined);

/** The versions that an export through this layout is made from. Two computers have two clocks: only equal ones are the same. */
export const versionsIn = (
  clip: ListedClip,
  layout: ClipLayout | undefined,
): NonNullable<ExportOutcome["madeFrom"]> => ({
  edit: clip.userEdit?.updatedAt,
  layout: layout?.updatedAt,
  look: lookOf(clip, layout),
  symbol: tickersOf(clip),
});

/**
 * In libraries up to schema 4 an export tells only when it was done. To be stored with the clip's next edit, which may be an
 * equal one: after an undo, or from another computer.
 */
export function withNotedLook(clip: ClipRecord, layouts: readonly ClipLayout[]): Partial<ClipRecord> {
  const { lastExport } = clip;
  if (!lastExport || lastExport.madeFrom || isOutdated(lastExport, clip, layouts)) return {};
  const layout = layouts.find(({ id }) => id === layoutIdOfFile(clip));
  return { lastExport: { ...lastExport, madeFrom: versionsIn(clip, layout) } };
}

const tickersOf = (clip: ListedClip): string =>
  tradesOf(clip)
    .map(({ symbol }) => symbol)
    .join();

/** Whether the clip was changed since its last export, or the file may show what was taken out. */
export const clipNeedsExport = (clip: ListedClip, layouts: readonly ClipLayout[]): boolean =>
  // After a failure nobody knows what the file shows.
  !clip.lastExport || clip.status !== "ready" || isOutdated(clip.lastExport, clip, layouts);

/** Whether two exports of a clip look and sound alike. Nobody knows it of those that do not tell what they were made from. */
export function isSameVideo(one: ExportOrigin | undefined, other: ExportOrigin | undefined): boolean {
  const contentOf = ({ layoutId, madeFrom, showsTrader, settings }: ExportOrigin) => {
    const { edit: _edit, layout: _layout, ...shown } = madeFrom ?? {};
    return { layoutId, shown, showsTrader, isVoiced: settings.includeCameraAudio !== false };
  };
  return one?.madeFrom !== undefined && other !== undefined && sameData(contentOf(one), contentOf(other));
}

export type ExportFault = "changed" | "gone";

/**
 * Why the clip's last export does not show it any more: it was changed since, or its file is no longer there. Another design
 * of its layout is meant for later clips, and no fault of this one.
 */
export function exportFault(clip: ListedClip, layouts: readonly ClipLayout[]): ExportFault | undefined {
  const { status, lastExport, exportPath } = clip;
  if (status === "ready" && lastExport && isChangedSince(lastExport, clip, layouts)) return "changed";
  return status === "raw" && !exportPath && lastExport ? "gone" : undefined;
}

/** Whether the clip or its layout was changed since this video was made, which may show what was taken out. */
export function isOutdated(
  exported: ExportOrigin,
  clip: ListedClip,
  layouts: readonly ClipLayout[],
): boolean {
  const { layoutId = clip.layoutId, madeFrom } = exported;
  const layout = layouts.find(({ id }) => id === layoutId);
  if ((layoutId && !layout) || isChangedSince(exported, clip, layouts)) return true;
  return madeFrom
    ? !hasDesignOf(madeFrom.layout, layout) && madeFrom.look !== lookOf(clip, layout)
    : isAfter(layout?.updatedAt, exported);
}

/** Whether the clip itself was, whatever has become of its layout. */
export function isChangedSince(
  exported: ExportOrigin,
  clip: ListedClip,
  layouts: readonly ClipLayout[],
): boolean {
  const { layoutId = clip.layoutId, madeFrom, showsTrader } = exported;
  const { camera } = effectiveEdit(clip);
  const layout = layouts.find(({ id }) => id === layoutId);
  if (hasOtherVoice(exported, clip)) return true;
  // In libraries up to schema 4, a camera that was taken out was still drawn in the layout's own box.
  if (clip.webcamPath && camera?.hidden && showsCamera(layout) && showsTrader !== false) return true;

  if (madeFrom) {
    const { edit, look, symbol } = madeFrom;
    const showsFormer: Record<keyof TypedFacts, boolean> = {
      symbol: symbol !== tickersOf(clip) && showsSymbol(clip, layout),
    };
    if (Object.values(showsFormer).includes(true)) return true;
    return edit !== clip.userEdit?.updatedAt && look !== lookOf(clip, layout);
  }
  const renamedAt = showsSymbol(clip, layout)
    ? tradesOf(clip).map(({ symbolEditedAt }) => symbolEditedAt)
    : [];
  return [clip.userEdit?.updatedAt, ...renamedAt].some((time) => isAfter(time, exported));
}

/** In libraries up to schema 4 an export tells only when it was done. */
const isAfter = (time: string | undefined, { completedAt, encodeSeconds }: ExportOrigin): boolean =>
  Boolean(time) && !(Date.parse(time!) <= Date.parse(completedAt) - encodeSeconds * 1000);

const showsSymbol = ({ userEdit }: ListedClip, layout: ClipLayout | undefined): boolean =>
  layout?.elements.some(({ kind, hidden }) => kind === "symbol" && !hidden) ||
  (userEdit?.overlays.some(({ text }) => /\{symbol\}/i.test(text)) ?? false);
