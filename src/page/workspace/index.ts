/** The workspace's pages and dialogs. Each takes what it shows from the store. */
export { ClipViewer } from "./clipViewer.tsx";
export { HomeView } from "./homeView.tsx";
export { LibraryView } from "./libraryView.tsx";
export { openSettingsTab } from "./settings/settingsTabs.ts";
export { SettingsView } from "./settings/settingsView.tsx";
export { CaptureSetupView } from "./setup/captureSetupView.tsx";
export { SourcePicker } from "./sourcePicker.tsx";
