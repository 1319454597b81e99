export type * from "./backend/types.ts";
export {
  CaptureController,
  type CaptureControllerEvents,
  type ManualLevels,
  type ManualLevelsAnswer,
} from "./controller/captureController.ts";
export type {
  CameraFacts,
  CameraStartInput,
  CameraState,
  CaptureControllerOptions,
  CaptureLibrary,
  WebcamCapture,
} from "./controller/collaborators.ts";
export type { LevelChange } from "./trades/levelChanges.ts";
