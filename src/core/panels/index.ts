export { CaptureSourceService } from "./captureSourceService.ts";
export { type FocusOutcome, focusCaptureSource } from "./focusCaptureSource.ts";
export { StatusOverlay } from "./overlay/statusOverlay.ts";
export type { OverlayTradeState } from "./overlay/viewModel.ts";
export { reloadAfterCrash } from "./pageRevival.ts";
export { CaptureRegionPicker } from "./region/regionPicker.ts";
export {
  contentProtectionSupport,
  currentPlatformFacts,
  mainWindowChrome,
  panelWindowChrome,
} from "./windowChrome.ts";
