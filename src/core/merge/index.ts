export { ClipMergeMedia } from "./mergeMedia.ts";
export { ClipMergeService, type MergeWrites } from "./mergeService.ts";
