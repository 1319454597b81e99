/*
 * Turns the answers of the capture backend into what the page shows: a sorted list of sources and
 * thumbnails as data addresses. The backend's descriptor decides whether it is asked for sources
 * at all, and its platform steers both parsing and sorting. Picking a region is answered without
 * the backend.
 */
import type { CaptureSource, CaptureSourceList } from "#contract/capture.ts";
import type { RegionPickResult } from "#contract/desktopApi.ts";
import type { CaptureBackend } from "#core/capture/index.ts";
import { parseNativeSources, sortSources } from "#core/panels/index.ts";
import type { Rect } from "#model/geometry.ts";

/** The windows over the chart and the list of what can be captured. */
export interface CapturePanels {
  listSources(): Promise<CaptureSourceList>;
  thumbnail(sourceId: string, maxWidth: number): Promise<string>;
  pickRegion(source: CaptureSource, options: { initial?: Rect }): Promise<RegionPickResult>;
}

export function createCapturePanels(backend: CaptureBackend): CapturePanels {
  return {
    async listSources() {
      const { descriptor } = backend;
      // The descriptor's reason travels as the warning, so the page can tell why the list is
      // empty.
      if (!descriptor.supportsCapture) {
        const warning = descriptor.unavailableReason;
        return { sources: [], discovery: "unsupported", screenPermission: false, warning };
      }
      const listing = (await backend.request("listSources", {})) as unknown as CaptureSourceList;
      const sources = parseNativeSources(listing.sources, descriptor.platform);
      return { ...listing, sources: sortSources(sources, descriptor.platform) };
    },
    async thumbnail(sourceId, maxWidth) {
      // An id "a:b" is sent as source type "a" and id "b".
      const [sourceType, id] = sourceId.split(":");
      const { jpegBase64 } = await backend.request("sourceThumbnail", { sourceType, sourceId: id, maxWidth });
      return `data:image/jpeg;base64,${jpegBase64}`;
    },
    async pickRegion() {
      return { status: "unavailable", reason: "This desktop cannot show the region picker." };
    },
  };
}
