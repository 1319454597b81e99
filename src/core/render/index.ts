export { regionCropFilters } from "./chartShape.ts";
export type { MadeMedia } from "./clipPreview.ts";
export type { RenderResult } from "./exportClip.ts";
export { type ExportDestination, resolveExportOutputPath } from "./exportDestination.ts";
export { canUseHardwarePipeline } from "./exportRun.ts";
export { decomposeAtempo, filterNumber } from "./filterText.ts";
export { removeOldWorkingFolders } from "./leftovers.ts";
export {
  assertSafeAbsoluteMediaPath,
  assertSafeAbsolutePath,
  assertSafeExportDirectory,
} from "./mediaPaths.ts";
export { type MediaProbe, measuredFrameRate } from "./mediaProbe.ts";
export type { ProgressListener, RenderProgress } from "./mediaTools.ts";
export { ProxyQueue, type ProxyQueueReport } from "./proxyQueue.ts";
export {
  groupSegmentsByInitialization,
  type RecordingGroup,
  segmentGroupsAreContiguous,
} from "./recordingGroups.ts";
export { buildConcatArguments, buildConcatManifest, type ConcatEntry } from "./recordingJoin.ts";
export { RenderFailure, type RenderStage } from "./renderFailure.ts";
export { RenderService, type RenderServiceOptions } from "./renderService.ts";
