import type { CaptureSource } from "#contract/capture.ts";
import { isSameSource } from "#model/captureSource.ts";
import { FULL_SOURCE } from "#model/geometry.ts";
import { parseCaptureRegion } from "../captureRegion.ts";
import { desktop } from "../desktop.ts";
import type { ActionGroup, AppFields, GetState, SetState } from "../state.ts";
import { errorMessage, withBoot } from "../stateHelpers.ts";
import { screenCapturePermissionReady } from "../statusTexts.ts";
import { pushToast, toast } from "../toasts.ts";

const PICKER_DID_NOT_OPEN = "The capture region picker did not open.";
const UNREADABLE_REGION = "The region picker returned a rectangle Velmora could not read.";
const WHOLE_SOURCE = {
  noBounds:
    "The capture helper did not report bounds for this source, so no region could be chosen. Capture will use the whole source.",
  unreadable: `${UNREADABLE_REGION} Capture will use the whole source.`,
};

/** Source, region, session: the road from a choice in the picker to a running capture. */
export const captureActions: ActionGroup<"startCapture" | "pickCaptureRegion" | "stopCapture"> = (
  set,
  get,
) => ({
  async startCapture(chosen) {
    const state = get();
    if (!state.boot || state.captureStarting) return;
    const refusal = refuseStart(state, chosen);
    if (refusal) return set({ captureStartError: refusal, sourcePickerOpen: true });

    const source = listedSource(state, chosen)!;
    set({
      captureStarting: true,
      captureStartError: undefined,
      previewFrame: undefined,
      previewFramesReceived: 0,
    });

    try {
      if (!(await frameRegion(set, get, source, WHOLE_SOURCE))) {
        return set({ captureStarting: false, sourcePickerOpen: true });
      }
    } catch (error) {
      return set({
        captureStarting: false,
        captureStartError: errorMessage(error, PICKER_DID_NOT_OPEN),
        sourcePickerOpen: true,
      });
    }

    try {
      const capture = await desktop().startCapture({
        source: selectedSource(source),
        // Without a region the core would take the last one, which may have been drawn over another window.
        region: get().captureRegion ?? FULL_SOURCE,
      });
      if (capture.phase === "error") {
        throw new Error(capture.message || "The native capture engine returned an error.");
      }
      set((now) => ({
        captureStarting: false,
        captureStartError: undefined,
        sourcePickerOpen: false,
        ...(now.boot &&
          withBoot(now, {
            capture,
            settings: { ...now.boot.settings, selectedSource: selectedSource(source) },
          })),
      }));
    } catch (error) {
      const message = errorMessage(error, "The native capture engine did not start.");
      set((now) => ({
        captureStarting: false,
        captureStartError: message,
        sourcePickerOpen: true,
        toasts: pushToast(now, "error", "Capture did not start", message),
      }));
    }
  },

  async pickCaptureRegion(source) {
    if (get().regionPickerOpen) return;
    try {
      await frameRegion(set, get, source, { unreadable: UNREADABLE_REGION });
    } catch (error) {
      set({ regionPickerNotice: errorMessage(error, PICKER_DID_NOT_OPEN) });
    }
  },

  async stopCapture() {
    if (!get().boot) return;
    try {
      const capture = await desktop().stopCapture();
      set((state) => ({
        ...withBoot(state, { capture }),
        previewFrame: undefined,
        previewFramesReceived: 0,
      }));
    } catch (error) {
      const message = errorMessage(error, "The native capture engine did not stop cleanly.");
      set(toast("error", "Capture did not stop", message));
    }
  },
});

/** Has the trader frame a part of the source, and keeps it; false when the picker was cancelled. */
async function frameRegion(
  set: SetState,
  get: GetState,
  source: CaptureSource,
  { noBounds, unreadable }: { noBounds?: string; unreadable: string },
): Promise<boolean> {
  const initial = get().captureRegion;
  set({ regionPickerOpen: true, regionPickerNotice: undefined });
  try {
    const answer = await desktop().pickCaptureRegion({ sourceId: source.id, ...(initial && { initial }) });
    if (answer.status === "cancelled") return false;
    const region = answer.status === "confirmed" ? parseCaptureRegion(answer.region) : undefined;
    const notice = answer.status === "unavailable" ? (answer.reason ?? noBounds) : unreadable;
    set({ captureRegion: region, regionPickerNotice: region ? undefined : notice });
    return true;
  } finally {
    set({ regionPickerOpen: false });
  }
}

const listedSource = (state: AppFields, chosen: CaptureSource) =>
  state.sources.find((source) => isSameSource(source, chosen));

/** Why no session can start on this source now. */
function refuseStart(state: AppFields, chosen: CaptureSource): string | undefined {
  const { capture, permissions, nativeEngine } = state.boot!;
  if (capture.phase !== "idle" && capture.phase !== "error") {
    return "A native capture session is already running. Stop it before choosing another source.";
  }
  if (!screenCapturePermissionReady(permissions)) {
    return `Screen Recording is ${permissions.screen}. Request access before starting native capture.`;
  }
  if (state.screenPermissionRequiresRestart) {
    return "Screen Recording was granted, but macOS requires Velmora to be quit and reopened before capture can start.";
  }
  if (nativeEngine.health !== "ready") {
    return nativeEngine.message ?? `The native capture engine is ${nativeEngine.health}.`;
  }
  const source = listedSource(state, chosen);
  if (!state.sourcesLoaded || state.sourcesLoading || !source) {
    return "That source is no longer in the current native source list. Refresh and select it again.";
  }
  if (!source.isCapturable) {
    return "The capture helper reported this source as not capturable. Refresh the list and choose an available source.";
  }
  return;
}

function selectedSource({ id, kind, name, nativeWindowId, appName, bundleId, processId }: CaptureSource) {
  return { id, kind, name, nativeWindowId, appName, bundleId, processId };
}
