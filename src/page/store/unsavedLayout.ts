import type { ClipLayout } from "#model/layouts/layout.ts";
import { normaliseLayouts } from "#model/layouts/sanitiseLayout.ts";
import { browserStorage } from "../logic/browserStorage.ts";
import type { AppFields } from "./state.ts";

/** The designer's unsaved draft outlives the page: closing the window asks nobody whether to save it. */

type Draft = Pick<AppFields, "layoutDraft" | "layoutDraftDirty">;
const KEY = "velmora.layout.unsaved";

export function keepUnsavedLayout({ layoutDraft, layoutDraftDirty }: Draft): void {
  try {
    if (layoutDraft && layoutDraftDirty) browserStorage()?.setItem(KEY, JSON.stringify(layoutDraft));
    else browserStorage()?.removeItem(KEY);
  } catch {
    // A storage that refuses costs only this safety.
  }
}

export function readUnsavedLayout(): Draft | undefined {
  try {
    const kept: ClipLayout | null = JSON.parse(browserStorage()?.getItem(KEY) ?? "null");
    if (!kept) return undefined;
    // Only a saved layout needs a name: this one's may just be typed anew.
    const [layout] = normaliseLayouts([{ ...kept, name: "Draft" }], new Date().toISOString()).layouts;
    return layout && { layoutDraft: { ...layout, name: kept.name }, layoutDraftDirty: true };
  } catch {
    return undefined;
  }
}
