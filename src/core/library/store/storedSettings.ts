import type { ExportSettingsPatch, SettingsPatch } from "#contract/desktopApi.ts";
import { templateSchema } from "#model/clip.ts";
import { type ExportSettings, normalizeExportSettings } from "#model/exporting/exportSettings.ts";
import type { Rect } from "#model/geometry.ts";
import { mergeGuideSettings, normaliseGuideSettings } from "#model/guides.ts";
import { isRecord } from "#model/isRecord.ts";
import { type AppSettings, DEFAULT_SETTINGS, type SelectedSource } from "#model/settings.ts";

/** What the core itself may change besides what the page may. */
export type StoreSettingsPatch = SettingsPatch &
  Partial<Pick<AppSettings, "autoModeEnabled" | "selectedSource">>;

export const freshSettings = (): AppSettings => structuredClone(DEFAULT_SETTINGS);

const SECONDS = ["bufferSeconds", "preRollSeconds", "postRollSeconds", "segmentSeconds"] as const;
const SWITCHES = [
  "microphoneEnabled",
  "cameraEnabled",
  "launchAtLogin",
  "overlayEnabled",
  "overlayCaptureEnabled",
  "autoExportEnabled",
  "cloudRenderingEnabled",
] as const;

/** Pre-roll and post-roll defaults of the first builds; nobody chose them. */
const FIRST_DEFAULTS = { preRollSeconds: 120, postRollSeconds: 30 };

/** Reads stored settings field by field: one that fails its check keeps its default. */
export function normaliseSettings(stored: unknown, schemaVersion: number): AppSettings {
  const settings = freshSettings();
  if (!isRecord(stored)) return settings;

  for (const key of SECONDS) if (Number.isFinite(stored[key])) settings[key] = stored[key] as number;
  for (const key of SWITCHES) if (typeof stored[key] === "boolean") settings[key] = stored[key];
  if (stored.recordMode === "rolling") settings.recordMode = "rolling";
  if (stored.captureFps === 30) settings.captureFps = 30;
  if (stored.libraryViewMode === "rows") settings.libraryViewMode = "rows";
  const template = templateSchema.safeParse(stored.defaultTemplate);
  if (template.success) settings.defaultTemplate = template.data;
  settings.guides = normaliseGuideSettings(stored.guides);
  settings.exportSettings = normalizeExportSettings(stored.exportSettings);

  const { cameraDevice: camera, defaultLayoutId: layoutId } = stored;
  if (isRecord(camera) && isFilled(camera.id) && isFilled(camera.label))
    settings.cameraDevice = { id: camera.id, label: camera.label };
  if (isFilled(layoutId) && layoutId.trim()) settings.defaultLayoutId = layoutId.trim();
  const region = readRegion(stored.captureRegion);
  if (region) settings.captureRegion = region;
  const source = readSource(stored.selectedSource);
  if (source) settings.selectedSource = source;

  const untouched =
    settings.preRollSeconds === FIRST_DEFAULTS.preRollSeconds &&
    settings.postRollSeconds === FIRST_DEFAULTS.postRollSeconds;
  if (schemaVersion < 2 && untouched) {
    settings.preRollSeconds = DEFAULT_SETTINGS.preRollSeconds;
    settings.postRollSeconds = DEFAULT_SETTINGS.postRollSeconds;
  }
  return settings;
}

function mergeExportSettings(settings: ExportSettings, patch: ExportSettingsPatch = {}): ExportSettings {
  const merged = { ...settings };
  merged.resolution = patch.resolution ?? merged.resolution;
  merged.quality = patch.quality ?? merged.quality;
  merged.frameRate = patch.frameRate ?? merged.frameRate;
  if (patch.exportMode === "local" || patch.exportMode === "cloud") merged.exportMode = patch.exportMode;
  for (const key of ["includeCameraAudio", "allowUpscale", "revealWhenDone", "postToProfile"] as const)
    if (typeof patch[key] === "boolean") merged[key] = patch[key];
  if (patch.destinationDirectory === null) delete merged.destinationDirectory;
  else if (patch.destinationDirectory?.trim()) merged.destinationDirectory = patch.destinationDirectory;
  return merged;
}

/** Lays a checked patch over the settings; fails when its guides break their rules. */
export function patchSettings(settings: AppSettings, patch: StoreSettingsPatch): AppSettings {
  return {
    ...settings,
    ...patch,
    exportSettings: mergeExportSettings(settings.exportSettings, patch.exportSettings),
    guides: mergeGuideSettings(settings.guides, patch.guides),
  };
}

const isFilled = (value: unknown): value is string => typeof value === "string" && value.length > 0;

/** Regions come from fractions of a pixel grid, so their far edge may pass 1 by a rounding error. */
const FAR_EDGE = 1.001;

function readRegion(stored: unknown): Rect | undefined {
  if (!isRecord(stored)) return undefined;
  const { x, y, width, height } = stored as unknown as Rect;
  const usable =
    [x, y, width, height].every(Number.isFinite) &&
    Math.min(x, y) >= 0 &&
    Math.min(width, height) > 0 &&
    x + width <= FAR_EDGE &&
    y + height <= FAR_EDGE;
  return usable ? { x, y, width, height } : undefined;
}

function readSource(stored: unknown): SelectedSource | undefined {
  if (!isRecord(stored)) return undefined;
  const { id, kind, name, nativeWindowId, appName, bundleId } = stored;
  if (typeof id !== "string" || typeof name !== "string") return undefined;
  if (kind !== "window" && kind !== "screen") return undefined;
  return {
    id,
    kind,
    name,
    ...(typeof nativeWindowId === "number" && { nativeWindowId }),
    ...(typeof appName === "string" && { appName }),
    ...(typeof bundleId === "string" && { bundleId }),
  };
}
