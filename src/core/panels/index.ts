export { resolveNativeCaptureSourceId } from "#model/captureSource.ts";
export { CaptureSourceService, CaptureSourceUnavailableError } from "./captureSourceService.ts";
export { type FocusOutcome, focusCaptureSource } from "./focusCaptureSource.ts";
export { StatusOverlay, type StatusOverlayOptions } from "./overlay/statusOverlay.ts";
export type { OverlayState, OverlayTradeState } from "./overlay/viewModel.ts";
export { reloadAfterCrash } from "./pageRevival.ts";
export {
  CaptureRegionPicker,
  type CaptureRegionPickerOptions,
  type RegionPick,
  type RegionPickOptions,
} from "./region/regionPicker.ts";
export {
  type ContentProtectionSupport,
  contentProtectionSupport,
  currentPlatformFacts,
  type MainWindowChrome,
  mainWindowChrome,
  type PlatformFacts,
} from "./windowChrome.ts";
