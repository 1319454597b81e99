import { lstat } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Share } from "#contract/desktopApi.ts";
import type { ExportTrigger } from "#core/account/index.ts";
import { describeError, isFilledFile, isNodeError } from "#core/common/index.ts";
import { FOLDER_IS_AWAY, isFolderAway, type LayoutStore, ownFolder } from "#core/library/index.ts";
import { type ExportDestination, resolveExportOutputPath } from "#core/render/index.ts";
import type { ClipRecord, ClipTemplate } from "#model/clip.ts";
import { exportResolutionOf, framedSourceGeometry } from "#model/exporting/exportCanvas.ts";
import { nameFacts } from "#model/exporting/exportName.ts";
import type { ExportResolutionOutcome, ExportSettings } from "#model/exporting/exportSettings.ts";
import type { Size } from "#model/geometry.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { footageBytes } from "../roomForWork.ts";
import type { Services } from "./services.ts";

export interface ExportRequest {
  /** Absent: the clip's own. */
  template?: ClipTemplate;
  /** Absent: the one that the saved edit names, if any. */
  layout?: ClipLayout;
  /** Laid over the stored export settings for this export alone. */
  settings?: Partial<ExportSettings>;
  /** Absent: "manual". */
  trigger?: ExportTrigger;
  share?: Share | undefined;
  /** The edit that was on the screen, by its `updatedAt`; null for none. No other is exported. */
  edit?: string | null | undefined;
  /** The clip as it was when this video was asked for. Absent: now. */
  asked?: ClipRecord;
  /** The cloud export that this one takes the place of. */
  insteadOf?: string | undefined;
}

/** The layout that is asked for, or else the one that the saved edit names. */
export function chosenLayout(
  layouts: Pick<LayoutStore, "getLayout">,
  { userEdit }: ClipRecord,
  id = userEdit?.selectedLayoutId,
): ClipLayout | undefined {
  const layout = id ? layouts.getLayout(id) : undefined;
  if (id && !layout) throw new Error("That layout no longer exists. Choose another layout in the editor.");
  return layout;
}

export async function assertHasFootage(clip: ClipRecord): Promise<void> {
  if ((await footageBytes(clip)) > 0 || (await isFilledFile(clip.rawPath))) return;
  if (await isFolderAway(clip)) throw new Error(FOLDER_IS_AWAY);
  throw new Error("This clip has no recorded video segments on disk, so there is nothing to export.");
}

/** What an export will be, decided before anything is rendered. */
export interface ExportPlan {
  /** The part of the recording that shows, after the clip's region is cut out. */
  source: Size;
  recordedSize: Size;
  resolution: ExportResolutionOutcome;
  destination: ExportDestination;
}

export async function planExport(
  { vault, renderer, remote }: Pick<Services, "vault" | "renderer" | "remote">,
  clip: ClipRecord,
  template: ClipTemplate,
  layout: ClipLayout | undefined,
  settings: ExportSettings,
): Promise<ExportPlan> {
  const { width, height } = clip.recordedSize ?? (await renderer.probeClipSource(clip));
  const recordedSize = { width, height };
  const source = framedSourceGeometry(recordedSize, clip.region);
  const resolution = exportResolutionOf(clip, { template, layout }, settings, source);
  const directory =
    clip.cloudSource && remote ? join(remote.directoryFor(clip), "exports") : vault.exportsDirectoryFor(clip);
  const variant = layout?.name ?? template;
  const name = { ...nameFacts(clip), variant, resolution };
  const destination = await resolveFreeExportPath(
    { directory: await ownFolder(directory), ...name },
    clip.lastExport?.outputPath,
  );
  return { source, recordedSize, resolution, destination };
}

const MAX_NAMES = 200;

/** The export's name, numbered from the second export on: an earlier export is never overwritten. */
async function resolveFreeExportPath(
  input: Parameters<typeof resolveExportOutputPath>[0],
  last: string | undefined,
): Promise<ExportDestination> {
  for (let copy = 1; copy <= MAX_NAMES; copy++) {
    const variant = copy === 1 ? input.variant : `${input.variant}-${copy}`;
    const destination = resolveExportOutputPath({ ...input, variant });
    const { outputPath } = destination;
    // The last one may be on its way from another computer, or was moved to where this one will follow.
    if (outputPath !== last && !(await pathExists(outputPath))) return destination;
  }
  throw new Error(
    `${input.directory} already holds ${MAX_NAMES} exports of this kind. Move or delete some, then export again.`,
  );
}

async function pathExists(path: string): Promise<boolean> {
  try {
    await lstat(path);
    return true;
  } catch (error) {
    if (isNodeError(error, "ENOENT")) return false;
    throw new Error(`Velmora could not write to ${dirname(path)}: ${describeError(error)}`);
  }
}
