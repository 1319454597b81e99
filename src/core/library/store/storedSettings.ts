import type { SettingsPatch } from "#contract/desktopApi.ts";
import { lastingExportSettings } from "#model/exporting/exportSettings.ts";
import { mergeGuideSettings } from "#model/guides.ts";
import { isRecord } from "#model/isRecord.ts";
import { type AppSettings, DEFAULT_SETTINGS, settingsSchema } from "#model/settings.ts";

/** What the core itself may change besides what the page may. */
export type StoreSettingsPatch = SettingsPatch &
  Partial<Pick<AppSettings, "selectedSource" | "renderingOffUntold" | "postingAccountId">>;

export const freshSettings = (): AppSettings => settingsSchema.parse({});

/** Pre-roll and post-roll defaults of schema 1; nobody chose them. */
const FIRST_DEFAULTS = { preRollSeconds: 120, postRollSeconds: 30 };

/** Reads stored settings of any shape: a damaged one falls back to its default, and costs no other. */
export function normaliseSettings(stored: unknown, schemaVersion: number): AppSettings {
  const known = isRecord(stored) ? stored : {};
  const settings = settingsSchema.parse(known);
  const untouched =
    settings.preRollSeconds === FIRST_DEFAULTS.preRollSeconds &&
    settings.postRollSeconds === FIRST_DEFAULTS.postRollSeconds;
  if (schemaVersion < 2 && untouched) {
    settings.preRollSeconds = DEFAULT_SETTINGS.preRollSeconds;
    settings.postRollSeconds = DEFAULT_SETTINGS.postRollSeconds;
  }
  // Up to schema 4, a mode that nobody had chosen was kept, and outlasted the end of cloud rendering.
  if (!("renderingOffUntold" in known) && !settings.cloudRenderingEnabled)
    settings.exportSettings.exportMode = undefined;
  return settings;
}

/** Lays a checked patch over the settings; fails when its guides break their rules. */
export function patchSettings(settings: AppSettings, patch: StoreSettingsPatch): AppSettings {
  const {
    cameraDevice = settings.cameraDevice,
    defaultLayoutId = settings.defaultLayoutId,
    exportSettings = {},
    guides,
    ...choices
  } = patch;
  const exportChoices = Object.entries(exportSettings).filter(([, choice]) => choice !== undefined);
  // Whoever switches cloud rendering off takes back every earlier choice of the cloud. Another account has made none yet.
  const { exportMode, ...lasting } = settings.exportSettings;
  const isAnothers = "postingAccountId" in patch && patch.postingAccountId !== settings.postingAccountId;
  const endsMode = patch.cloudRenderingEnabled === false || isAnothers;
  const earlier = endsMode ? lasting : { exportMode, ...lasting };
  return {
    ...settings,
    ...choices,
    cameraDevice: cameraDevice ?? undefined,
    defaultLayoutId: defaultLayoutId ?? undefined,
    exportSettings: lastingExportSettings({ ...earlier, ...Object.fromEntries(exportChoices) }),
    guides: mergeGuideSettings(settings.guides, guides),
  };
}
