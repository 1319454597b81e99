export { defaultClipsRoot } from "./clipFolder.ts";
export { clipIdForSession } from "./clipIds.ts";
export { ClipReconciler } from "./clipReconciler.ts";
export { ClipStore, type ClipStoreLoadReport, defaultStatePath } from "./clipStore.ts";
export { type Adoption, ClipVault, type RemovedFolder, revealTargetFor } from "./clipVault.ts";
export { defaultLayoutPath, LayoutStore, type LayoutStoreLoadReport } from "./layoutStore.ts";
export { backfillRecoveredThumbnails } from "./recoveredThumbnails.ts";
export type { StoreSettingsPatch } from "./storedSettings.ts";
export type { StoreProblem } from "./storeFile.ts";
