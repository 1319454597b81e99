import { dirname } from "node:path";
import { CloudRenderFallback, type RenderOrder } from "#core/cloud/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { holesIn } from "#model/editing/cameraClock.ts";
import { withDrawnBoxes } from "#model/editing/drawnEdit.ts";
import { secondsIn } from "#model/editing/lostFootage.ts";
import { commonStretches, effectiveEdit, UNNOTICED_SECONDS } from "#model/effectiveEdit.ts";
import { cloudExportName } from "#model/exporting/exportName.ts";
import { laterThan } from "#model/laterTime.ts";
import { cameraInExport, layoutForClip } from "#model/layouts/layoutCamera.ts";
import { sameData } from "#model/sameData.ts";
import { footageBytes } from "../roomForWork.ts";
import type { CloudExport, CloudExports } from "./cloud/cloudExports.ts";
import { localRenderingNotice } from "./exportNotices.ts";
import { type ExportResult, exportedFields } from "./exportResult.ts";
import type { PageEvents } from "./pageEvents.ts";
import type { Services } from "./services.ts";

export interface RenderTools {
  services: Pick<Services, "shell" | "clips" | "layouts" | "renderer" | "room">;
  events: PageEvents;
  cloud?: CloudExports | undefined;
}

/** Where an export is made: here, or in the cloud if that was chosen. */
export type CloudChoice = Pick<RenderOrder, "despiteSwitch"> | undefined;

interface Rendered {
  /** The clip with its new video. */
  completed: ClipRecord;
  result: ExportResult;
  /** Absent when it was made here. */
  fromCloud?: CloudExport | undefined;
}

/** Makes the video that was ordered, and stores it on its clip. What the cloud cannot take is rendered here. */
export async function renderOrder(
  use: RenderTools,
  order: RenderOrder,
  inCloud: CloudChoice,
  signal: AbortSignal,
): Promise<Rendered> {
  const began = performance.now();
  const fromCloud = inCloud && (await renderInCloud(use, { ...order, ...inCloud }));
  return fromCloud ? { ...fromCloud, fromCloud } : renderHere(use, order, began, signal);
}

async function renderInCloud(
  { services, events, cloud }: RenderTools,
  order: RenderOrder,
): Promise<CloudExport | undefined> {
  const requestMark = `${order.clip.renderRevision?.slice(0, 8)}`;
  const outputPath = cloudExportName(order.outputPath, requestMark);
  const sent = withoutCameraTakenOut(order);
  const { layoutId } = effectiveEdit(order.clip);
  const ownLayout = layoutId ? services.layouts.getLayout(layoutId) : undefined;
  try {
    if (showsAwayCamera(sent))
      throw new CloudRenderFallback("The cloud would show a black picture while your camera was off.");
    return await cloud?.export({ ...sent, outputPath, inAnotherLayout: !sameData(sent.layout, ownLayout) });
  } catch (error) {
    if (!(error instanceof CloudRenderFallback)) throw error;
    events.notify({
      level: "warning",
      title: "Rendering on this PC",
      message: error.message,
      clipId: order.clip.id,
    });
    return undefined;
  }
}

/** The service draws the camera for as long as the edit does, also where its recording is black. */
function showsAwayCamera({ clip, layout }: RenderOrder): boolean {
  const { merge, durationSeconds } = clip;
  const secondsSeen = (shown: ClipRecord) => {
    const { seen } = cameraInExport(shown, effectiveEdit(clip).camera, layout);
    return secondsIn(commonStretches(seen, { start: 0, end: durationSeconds }));
  };
  const asDrawn = { ...clip, filmed: undefined, merge: merge && { ...merge, filmed: undefined } };
  return secondsSeen(asDrawn) - secondsSeen(clip) > UNNOTICED_SECONDS;
}

/** The service draws the camera in a layout's box even where the edit has taken it out, so that box is removed. */
export function withoutCameraTakenOut(order: RenderOrder): RenderOrder {
  const { clip, layout } = order;
  return layout && effectiveEdit(clip).camera?.hidden
    ? { ...order, layout: layoutForClip(layout, clip) }
    : order;
}

async function renderHere(
  { services, events }: RenderTools,
  { clip, template, layout, settings, byDefault, outputPath }: RenderOrder,
  began: number,
  signal: AbortSignal,
): Promise<Rendered> {
  const { clips, renderer, shell, room } = services;
  const reportProgress = ({ ratio }: { ratio: number }) =>
    events.send({ type: "render-progress", payload: { clipId: clip.id, ratio } });
  reportProgress({ ratio: 0 });
  events.notify(localRenderingNotice(shell.info.platform, clip));
  // The fragments of a clip from another computer are only in the cloud. Here they are joined.
  const recorded = clip.cloudSource ? { ...clip, segments: [], holes: holesIn(clip) } : clip;
  const drawn = withDrawnBoxes(recorded, template, layout);
  const bytes = await footageBytes(clip);
  const { plan } = effectiveEdit(clip);
  const playedShare = plan
    ? Math.min(1, plan.estimatedDurationSeconds / Math.max(1, plan.sourceDurationSeconds))
    : 1;
  const result = await room.forVideo(bytes * playedShare, dirname(outputPath), signal, (until) => {
    const work = [outputPath, reportProgress, settings, until] as const;
    return layout
      ? renderer.renderClipWithLayout(drawn, layout, ...work)
      : renderer.renderClip(drawn, template, ...work);
  });
  const circumstances = {
    layout,
    byDefault,
    completedAt: laterThan(clip.lastExport?.completedAt),
    footageBytes: bytes,
    encodeSeconds: (performance.now() - began) / 1000,
  };
  const completed = await clips.apply(clip.id, (latest) => ({
    ...exportedFields(clip, result, circumstances),
    recordedSize: latest.recordedSize ?? clip.recordedSize,
    // The last one may show what was taken out since.
    thumbnailPath: result.thumbnailPath,
  }));
  return { completed, result };
}
