export { describeWindowsMediaPermission } from "./mediaPermission.ts";
export { WebcamRecorder } from "./webcamRecorder.ts";
