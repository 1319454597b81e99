export { createCaptureBackend } from "./createBackend.ts";
export { describeMissingBackend, platformLabel } from "./descriptors.ts";
export * from "./types.ts";
