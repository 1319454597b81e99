export { ClipChanges } from "./clipChanges.ts";
export { defaultClipsRoot } from "./clipFolder.ts";
export { clipIdForSession } from "./clipIds.ts";
export { ClipReconciler } from "./clipReconciler.ts";
export { ClipVault, revealTargetFor } from "./clipVault.ts";
export { followFoundFolders } from "./foundFolders.ts";
export { backfillThumbnails } from "./missingThumbnails.ts";
export { ClipStore, defaultStatePath } from "./store/clipStore.ts";
export { defaultLayoutPath, LayoutStore } from "./store/layoutStore.ts";
