export { readCloudProject } from "./project/savedProject.ts";
export { LibrarySources, type LibrarySourcesOptions } from "./sources/provider.ts";
export { receiptAfterEdit } from "./sources/receipt.ts";
export { safeStorageSecretBox } from "./storage/secretBox.ts";
export { sessionAddressCheck } from "./storage/sessionAddress.ts";
export { CloudClipSync } from "./sync/cloudClipSync.ts";
export { CloudSyncJournal, JournalWriteError } from "./sync/journal.ts";
