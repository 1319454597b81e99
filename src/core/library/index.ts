export { ClipChanges, DISK_PATIENCE_MS } from "./clipChanges.ts";
export { fileBytes, freeBytes, ROOM_FOR_NEXT_TRADE } from "./clipFiles.ts";
export {
  cameraFolderBeside,
  captureFolderBeside,
  defaultClipsRoot,
  earlierFoldersBeside,
  FOLDER_IS_AWAY,
  isFolderAway,
} from "./clipFolder.ts";
export { clipIdForSession, isClipId } from "./clipIds.ts";
export { ClipReconciler } from "./clipReconciler.ts";
export { ClipVault, type RemovedFolder, revealTargetFor } from "./clipVault.ts";
export { libraryTimeIn, ownLibraryTimeIn } from "./diskPresence.ts";
export { fileFacts, followExport, followExports, hasExportedFile } from "./exportedFiles.ts";
export { followFoundFolders, type StrangeFolders } from "./foundFolders.ts";
export { statusAtRest } from "./interruptedExport.ts";
export { backfillThumbnails } from "./missingThumbnails.ts";
export { movedClip } from "./movedClip.ts";
export { assertOwnRecordings, foreignRecordingOf, leavesFolder, ownFolder } from "./ownFiles.ts";
export { laterLook } from "./sharedClip.ts";
export { ClipStore, type ClipStoreLoadReport, defaultStatePath, FIRST_CLIPS } from "./store/clipStore.ts";
export { defaultLayoutPath, LayoutStore } from "./store/layoutStore.ts";
export { finishDeletions } from "./unfinishedDeletions.ts";
