export { createCaptureBackend } from "./createBackend.ts";
export { CaptureBackendUnavailableError, describeMissingBackend, platformLabel } from "./descriptors.ts";
export * from "./types.ts";
