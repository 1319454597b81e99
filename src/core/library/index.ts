export { defaultClipsRoot, folderNameFor } from "./clipFolder.ts";
export { clipIdForSession, formatUuid, legacySessionIdOf, uuidBytes } from "./clipIds.ts";
export { ClipReconciler, type ClipReconcilerOptions, type Reconciliation } from "./clipReconciler.ts";
export { ClipStore, type ClipStoreLoadReport, defaultStatePath } from "./clipStore.ts";
export {
  type Adoption,
  type BroughtCamera,
  type ClipSidecar,
  ClipVault,
  type ClipVaultOptions,
  EXPORTS_FOLDER,
  type RemovedFolder,
  type RevealTarget,
  revealTargetFor,
} from "./clipVault.ts";
export { defaultLayoutPath, LayoutStore, type LayoutStoreLoadReport } from "./layoutStore.ts";
export { backfillRecoveredThumbnails } from "./recoveredThumbnails.ts";
export {
  mergeExportSettings,
  readStoredExportSettings,
  type StoreSettingsPatch,
} from "./storedSettings.ts";
export type { StoreFileOptions, StoreProblem } from "./storeFile.ts";
