import type { ClipLayout } from "#model/layout.ts";
import type { ExportRequest, RenderResult } from "./exportClip.ts";
import type { RenderRuntime } from "./runtime.ts";

export async function exportWithLayout(
  _runtime: RenderRuntime,
  layout: ClipLayout,
  _request: ExportRequest,
): Promise<RenderResult> {
  throw new Error(`Layout export of ${layout.name} is being built`);
}
