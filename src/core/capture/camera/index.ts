export { copyCamera } from "./cameraFiles.ts";
export { describeWindowsMediaPermission } from "./mediaPermission.ts";
export { WebcamRecorder } from "./webcamRecorder.ts";
