export { safeStorageSecretBox } from "./storage/secretBox.ts";
export { sessionAddressCheck } from "./storage/sessionAddress.ts";
