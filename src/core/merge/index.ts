export { ClipMergeMedia } from "./mergeMedia.ts";
export { ClipMergeService } from "./mergeService.ts";
