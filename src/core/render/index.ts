export type { RenderResult } from "./exporting/exportClip.ts";
export { type ExportDestination, resolveExportOutputPath } from "./exporting/exportDestination.ts";
export { canUseHardwarePipeline } from "./exporting/exportRun.ts";
export { hasPicture, type Video } from "./playing/media.ts";
export type { SequencePart } from "./playing/sequence.ts";
export { removeOldWorkingFolders } from "./programs/leftovers.ts";
export {
  assertSafeAbsoluteMediaPath,
  assertSafeAbsolutePath,
  assertSafeExportDirectory,
} from "./programs/mediaPaths.ts";
export type { MediaProbe } from "./programs/mediaProbe.ts";
export type { ProgressListener, RenderProgress } from "./programs/mediaTools.ts";
export { placeWhenComplete, removeUnfinished } from "./programs/runtime.ts";
export type { MadeMedia } from "./recording/clipPreview.ts";
export { ProxyQueue, type ProxyQueueReport } from "./recording/proxyQueue.ts";
export {
  groupSegmentsByInitialization,
  type RecordingGroup,
  segmentGroupsAreContiguous,
} from "./recording/recordingGroups.ts";
export { RenderFailure, type RenderStage } from "./renderFailure.ts";
export { RenderService, type RenderServiceOptions } from "./renderService.ts";
