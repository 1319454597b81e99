export type { RenderResult } from "./exporting/exportClip.ts";
export { type ExportDestination, resolveExportOutputPath } from "./exporting/exportDestination.ts";
export type { SequencePart } from "./exporting/sequence.ts";
export { canUseHardwarePipeline } from "./exporting/writeVideo.ts";
export { hasPicture, type Media, type Video } from "./playing/media.ts";
export { fractionalCrop } from "./programs/filterText.ts";
export { removeOldWorkingFolders, removeUnfinished } from "./programs/leftovers.ts";
export type { MediaProbe } from "./programs/mediaProbe.ts";
export type { ProgressListener } from "./programs/mediaTools.ts";
export { placeWhenComplete } from "./programs/runtime.ts";
export { cameraFault } from "./recording/cameraFootage.ts";
export { ProxyQueue } from "./recording/proxyQueue.ts";
export {
  groupSegmentsByInitialization,
  segmentGroupsAreContiguous,
} from "./recording/recordingGroups.ts";

export { isRecordingsStill, removeStill, stillInTime } from "./recording/stills.ts";
export { RenderFailure } from "./renderFailure.ts";
export { RenderService } from "./renderService.ts";
