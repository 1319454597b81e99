export { defaultClipsRoot, folderNameFor, rootFolderName, unvaultedMediaPaths } from "./clipFolder.ts";
export { clipIdForSession, formatUuid, legacySessionIdOf, uuidBytes } from "./clipIds.ts";
export { ClipStore, type ClipStoreLoadReport, type DiskListing, defaultStatePath } from "./clipStore.ts";
export {
  mergeExportSettings,
  readStoredExportSettings,
  type StoreSettingsPatch,
} from "./storedSettings.ts";
export type { StoreFileOptions, StoreProblem } from "./storeFile.ts";
