export * from "./backend/index.ts";
export * from "./camera/index.ts";
export { CaptureController } from "./controller/captureController.ts";
export type { CaptureControllerOptions } from "./controller/collaborators.ts";
export * from "./media/index.ts";
export { detectGaps } from "./trades/footage.ts";
export { readChartWatcherStatus } from "./trades/readings.ts";
