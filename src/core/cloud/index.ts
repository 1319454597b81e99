export { CloudRenderFallback, outcomeOf } from "./project/failures.ts";
export type { CloudRenderRecipe } from "./project/recipeSchema.ts";
export { OPENING_DEADLINE_MS, readCloudProject } from "./project/savedProject.ts";
export { RemoteClipLibrary } from "./remote/remoteClipLibrary.ts";
export { sendTicker } from "./remote/tickers.ts";
export { type CloudRenderHooks, CloudRenderService } from "./render/cloudRenderService.ts";
export type { RenderOrder } from "./render/preparation.ts";
export type { CloudRenderJobEntry } from "./render/savedRequests.ts";
export { LibrarySources, type LibrarySourcesOptions } from "./sources/librarySources.ts";
export {
  editFingerprintOf,
  isOlderEdit,
  noteRedesign,
  receiptAfterSave,
  receiptsAfterEdit,
} from "./sources/receipt.ts";
export { safeStorageSecretBox } from "./storage/secretBox.ts";
export { sessionAddressCheck } from "./storage/sessionAddress.ts";
export { AccountQueues } from "./sync/accountQueues.ts";
export { holdBackJournals, JournalWriteError } from "./sync/journal.ts";
export { fileAfterExport } from "./sync/queueRules.ts";
export { DesignConflict, type ExplicitSave, ProjectConflict } from "./sync/steps/projectRules.ts";
