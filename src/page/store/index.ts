/** The page's shared state: read with `useVelmoraStore(selector)`, changed through its actions. */
export { useAccountStore } from "./account/accountStore.ts";
export type { SignInFailure, SignInState } from "./account/state.ts";
export {
  type AccountStoreState,
  activeAccountId,
  type ConsentChoice,
  type ConsentPrompt,
  isSignedIn,
  type UploadSource,
} from "./account/state.ts";
export { connectAccountEvents } from "./accountConnection.ts";
export { describeCaptureRegion } from "./captureRegion.ts";
export { copyToClipboard } from "./clipboard.ts";
export { remoteClipDownloadPresentation } from "./remoteDownload.ts";
export {
  type AppStoreState,
  type AppView,
  type ExportTarget,
  type ToastRecord,
  VIEW_NAMES,
} from "./state.ts";
export {
  errorMessage,
  isRemoteClip,
  recordingIsCloudOnly,
  unsavedCameraOf,
} from "./stateHelpers.ts";
export * from "./statusTexts.ts";
export { useStoreFields, useVelmoraStore } from "./store.ts";
export { isLayoutUnsaved } from "./unsavedLayout.ts";
export { useRecording } from "./useRecording.ts";
export { useSendsFootage } from "./useSendsFootage.ts";
export { useSettings } from "./useSettings.ts";
export { useShowsTrader } from "./useShowsTrader.ts";
export { useWholeClip } from "./useWholeClip.ts";
