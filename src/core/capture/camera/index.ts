export { describeWindowsMediaPermission } from "./mediaPermission.ts";
export { WebcamRecorder, type WebcamState } from "./webcamRecorder.ts";
