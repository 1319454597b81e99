import { resolve } from "node:path";
import type { CloudClipProject } from "#contract/service/clips.ts";
import type { ClipRecord, ClipTemplate } from "#model/clip.ts";
import type { ExportSettings } from "#model/exporting/exportSettings.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { receiptOf } from "#model/receipts.ts";
import type { CloudAccount } from "../cloudAccount.ts";
import { abortable, CloudRenderFailure } from "../project/failures.ts";
import {
  type PreparedInputs,
  prepareCloudRenderInputs,
  prepareRemoteCloudRenderInputs,
} from "../project/prepareInputs.ts";
import { findCloudProject, readCloudProject } from "../project/savedProject.ts";
import { isMadeOn, telling } from "../sources/receipt.ts";
import { sourceFingerprint } from "../sync/steps/projectRules.ts";

/** Puts together what the service has to be told for a clip's export. */

const REUSE_LOOKUP_MS = 3000;

export interface RenderOrder {
  /** Marked as rendering, with this export's render revision. */
  clip: ClipRecord;
  /** The cloud was chosen for this export although cloud rendering was off. */
  despiteSwitch?: boolean;
  template: ClipTemplate;
  layout?: ClipLayout;
  /** The layout is for this export alone, and not that of the clip's edit. */
  inAnotherLayout?: boolean;
  settings: ExportSettings;
  /** Nobody has chosen the settings for this clip. */
  byDefault?: boolean;
  outputPath: string;
}

export interface PreparationHooks {
  /** Whether the cloud library holds the clip. */
  isSynced(clipId: string): boolean;
  probePreview(path: string): Promise<{ durationSeconds: number }>;
  /** Joins a playable recording, if one can be joined here. */
  ensureLocalPreview(clip: ClipRecord): Promise<string | undefined>;
}

interface Preparation {
  account: CloudAccount;
  hooks: PreparationHooks;
  signal: AbortSignal;
  onProgress(ratio: number): void;
}

interface PreparedRender extends PreparedInputs {
  /** Set when the cloud library has the recordings, and none are to be uploaded. */
  sourceClipId?: string;
  localPreview?: string;
  /** Another computer has, or may have, saved an edit since the one that this clip was given. */
  isBehindCloud: boolean;
}

export function prepareRender(order: RenderOrder, preparation: Preparation): Promise<PreparedRender> {
  const { accountId } = preparation.account.session;
  // The service saves the order as the clip's newest project.
  const clip = telling(receiptOf(order.clip, accountId)?.posted, order.clip);
  const prepare = clip.cloudSource ? fromCloud : fromThisComputer;
  return prepare({ ...order, clip }, preparation);
}

async function fromCloud(
  { clip, template, layout, settings }: RenderOrder,
  { account, signal, onProgress }: Preparation,
): Promise<PreparedRender> {
  const { cloudSource: held, rawPath } = clip;
  if (held?.accountId !== account.session.accountId || held.downloadState !== "ready" || !rawPath)
    throw new CloudRenderFailure(
      "ended",
      "Download this clip's source footage before exporting it in the cloud.",
    );
  const project = await readCloudProject(account.api, clip.id, { signal });
  if (held.sourceSha256 && held.sourceSha256 !== project.source.sha256)
    throw new CloudRenderFailure(
      "ended",
      "This clip's source footage changed on another device. Reopen it to download the current source before exporting.",
    );
  if (held.cameraSha256 !== project.camera?.sha256)
    throw new CloudRenderFailure(
      "ended",
      "This clip's camera footage changed on another device. Reopen it to download the current footage before exporting.",
    );
  const prepared = prepareRemoteCloudRenderInputs(clip, project, template, layout, settings);
  onProgress(1);
  return {
    ...prepared,
    sourceClipId: clip.id,
    localPreview: rawPath,
    isBehindCloud: isBehind(clip, project, account.session.accountId),
  };
}

async function fromThisComputer(
  { clip, template, layout, settings }: RenderOrder,
  { account, hooks, signal, onProgress }: Preparation,
): Promise<PreparedRender> {
  const prepared = await prepareCloudRenderInputs(clip, template, layout, settings, { signal, onProgress });
  const lookup = { signal, totalTimeoutMs: REUSE_LOOKUP_MS };
  const isSynced = hooks.isSynced(clip.id);
  const { accountId } = account.session;
  // Undefined when the service did not say.
  const project =
    isSynced || receiptOf(clip, accountId)?.revision
      ? await findCloudProject(account.api, clip.id, lookup).catch(() => undefined)
      : null;
  const inLibrary =
    isSynced &&
    project?.clip_id === clip.id &&
    project.recipe_version === 1 &&
    sourceFingerprint(project) === sourceFingerprint(prepared);
  const localPreview = await abortable(previewOf(clip, hooks), signal);
  if (localPreview) prepared.recipe.generatePreview = false;
  return {
    ...prepared,
    sourceClipId: inLibrary ? clip.id : undefined,
    localPreview,
    isBehindCloud: isBehind(clip, project, accountId),
  };
}

/**
 * Whether another computer has, or may have, saved a newer edit than the clip's. `project` is undefined when the service did
 * not say.
 */
export function isBehind(
  clip: ClipRecord,
  project: CloudClipProject | null | undefined,
  accountId: string | null,
): boolean {
  // Clips without a receipt were synced by versions that wrote none.
  if (project === null || !receiptOf(clip, accountId)) return false;
  return !project || !isMadeOn(project, clip, accountId);
}

async function previewOf(clip: ClipRecord, hooks: PreparationHooks): Promise<string | undefined> {
  const { rawPath, exportPath, segments } = clip;
  // Without fragments this file is the only original: the service's preview must never take its place.
  if (rawPath && segments.length === 0) return rawPath;
  if (rawPath && !(exportPath && resolve(rawPath) === resolve(exportPath))) {
    const expected = segments.reduce((sum, part) => sum + part.durationSeconds, 0) || clip.durationSeconds;
    const probe = await hooks.probePreview(rawPath).catch(() => undefined);
    if (probe && Math.abs(probe.durationSeconds - expected) <= Math.max(1, expected / 100)) return rawPath;
  }
  return hooks.ensureLocalPreview(clip);
}
