export * from "./backend/index.ts";
export * from "./camera/index.ts";
export { CaptureController, type CaptureControllerEvents } from "./controller/captureController.ts";
export { POSITION_OFF_SCREEN_MESSAGE } from "./controller/captureStatus.ts";
export type {
  CameraFacts,
  CameraStartInput,
  CameraState,
  CaptureControllerOptions,
  CaptureLibrary,
  WebcamCapture,
} from "./controller/collaborators.ts";
export type { ManualLevelsAnswer } from "./controller/tradeLevels.ts";
export * from "./media/index.ts";
export type { LevelChange } from "./trades/levelChanges.ts";
export type { ManualLevels } from "./trades/manualLevels.ts";
export { readChartWatcherStatus } from "./trades/readings.ts";
