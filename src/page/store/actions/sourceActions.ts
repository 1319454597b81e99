import type { CaptureSource } from "#contract/capture.ts";
import { desktop } from "../desktop.ts";
import type { ActionGroup } from "../state.ts";
import { errorMessage, withoutKey } from "../stateHelpers.ts";
import { platformLabelOf } from "../statusTexts.ts";
import { pushToast } from "../toasts.ts";

const MAX_THUMBNAILS = 24;
const THUMBNAIL_WIDTH = 480;

/** The windows and displays that can be recorded, and their small pictures. */
export const sourceActions: ActionGroup<"setSourcePickerOpen" | "loadSources" | "refreshThumbnails"> = (
  set,
  get,
) => {
  let latestListing = 0;
  let latestThumbnails = 0;

  return {
    setSourcePickerOpen(open) {
      set({ sourcePickerOpen: open, ...(open && { captureStartError: undefined }) });
    },

    async loadSources() {
      latestListing += 1;
      const request = latestListing;
      set({ sourcesLoading: true, sourcesError: undefined });
      try {
        const listing = await desktop().listCaptureSources();
        if (request !== latestListing) return;
        const { sources, dropped } = usableSources(listing.sources);
        set({
          sources,
          sourceListing: listing,
          sourcesDroppedCount: dropped,
          sourcesLoading: false,
          sourcesLoaded: true,
          sourcesError: undefined,
        });
      } catch (error) {
        if (request !== latestListing) return;
        set((state) => {
          const message = errorMessage(
            error,
            `${platformLabelOf(state)} did not return any capture sources.`,
          );
          return {
            sources: [],
            sourceListing: undefined,
            sourcesDroppedCount: 0,
            sourcesLoading: false,
            sourcesLoaded: true,
            sourcesError: message,
            toasts: pushToast(state, "error", "Could not refresh capture sources", message),
          };
        });
      }
    },

    async refreshThumbnails(sourceIds = get().sources.map((source) => source.id)) {
      latestThumbnails += 1;
      const request = latestThumbnails;
      const targets = sourceIds.slice(0, MAX_THUMBNAILS);
      set({ thumbnailsLoading: targets.length > 0 });
      for (const id of targets) {
        try {
          const image = await desktop().captureSourceThumbnail(id, THUMBNAIL_WIDTH);
          if (request !== latestThumbnails) return;
          if (!String(image).startsWith("data:")) throw "The helper returned no image data for this source.";
          set((state) => ({
            thumbnails: { ...state.thumbnails, [id]: image },
            thumbnailErrors: withoutKey(state.thumbnailErrors, id),
          }));
        } catch (error) {
          if (request !== latestThumbnails) return;
          const message = errorMessage(error, "The helper could not render a thumbnail.");
          set((state) => ({ thumbnailErrors: { ...state.thumbnailErrors, [id]: message } }));
        }
      }
      set({ thumbnailsLoading: false });
    },
  };
};

function usableSources(listed: CaptureSource[]): { sources: CaptureSource[]; dropped: number } {
  const usable = listed.filter(isUsableCaptureSource);
  const ids = new Set<string>();
  const sources = usable.filter(({ id }) => !ids.has(id) && ids.add(id));
  return { sources, dropped: listed.length - usable.length };
}

const SOURCE_ID = /^(window|screen):(\d+)(?::\d+)?$/;

/** A source the helper can be asked for: its kind and native number agree with its id. */
export function isUsableCaptureSource(value: unknown): value is CaptureSource {
  if (typeof value !== "object" || value === null) return false;
  const { id, name, kind, nativeWindowId, discovery } = value as Partial<CaptureSource>;
  if (typeof id !== "string" || typeof name !== "string") return false;
  const [, idKind, idNumber] = SOURCE_ID.exec(id) ?? [];
  if (!idKind || idKind !== kind) return false;
  const native = nativeWindowId ?? Number(idNumber);
  if (!Number.isSafeInteger(native)) return false;
  return native > 0 || (native === 0 && kind === "screen" && discovery === "win32-enumdisplaymonitors");
}
