import type { CameraDevice } from "#model/settings.ts";
import cameraList from "./pages/cameraList.js?raw";
import cameras from "./pages/cameras.js?raw";
import recording from "./pages/recording.js?raw";

export interface RecordingPageSettings {
  chunkIntervalMs: number;
  wantsSound: boolean;
  prefersVp8: boolean;
  camera: CameraDevice | null;
}

/** The value as a literal that cannot end the script it stands in. */
const literal = (value: unknown): string => JSON.stringify(value).replaceAll("<", "\\u003c");

const page = (...scripts: string[]): string =>
  `<!doctype html><meta charset="utf-8"><title>Velmora camera</title><script type="module">\n${scripts.join("\n")}\n</script>`;

export const recordingPage = (settings: RecordingPageSettings): string =>
  page(`const settings = ${literal(settings)};`, cameras, recording);

export const cameraListPage = (): string => page(cameras, cameraList);
