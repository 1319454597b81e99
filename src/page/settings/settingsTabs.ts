export const SETTINGS_TABS = [
  { id: "general", label: "General" },
  { id: "recording", label: "Recording" },
  { id: "automation", label: "Automation" },
  { id: "account", label: "Account" },
] as const;
export type SettingsTabId = (typeof SETTINGS_TABS)[number]["id"];

let lastSettingsTab: SettingsTabId = "general";

/** The next Settings page opens on this tab. */
export function openSettingsTab(id: SettingsTabId): void {
  lastSettingsTab = id;
}

export const currentSettingsTab = (): SettingsTabId => lastSettingsTab;
