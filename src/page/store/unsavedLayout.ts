import type { ClipLayout } from "#model/layouts/layout.ts";
import { normaliseLayouts } from "#model/layouts/sanitiseLayout.ts";
import { browserStorage } from "../logic/browserStorage.ts";
import type { AppFields } from "./state.ts";

/** Keeps the layout designer's unsaved draft for the next start, as closing the window asks nobody whether to save it. */

type Draft = Pick<AppFields, "layoutDraft" | "layoutDraftDirty">;
const KEY = "velmora.layout.unsaved";

export function keepUnsavedLayout({ layoutDraft, layoutDraftDirty }: Draft): void {
  try {
    if (layoutDraft && layoutDraftDirty) browserStorage()?.setItem(KEY, JSON.stringify(layoutDraft));
    else browserStorage()?.removeItem(KEY);
  } catch {
    // Without a storage the draft is only not there at the next start.
  }
}

export function readUnsavedLayout(): Draft | undefined {
  try {
    const kept: ClipLayout | null = JSON.parse(browserStorage()?.getItem(KEY) ?? "null");
    if (!kept) return undefined;
    // A layout without a name counts as damaged, but a draft may have none yet: so it is checked under another.
    const [layout] = normaliseLayouts([{ ...kept, name: "Draft" }], new Date().toISOString()).layouts;
    return layout && { layoutDraft: { ...layout, name: kept.name }, layoutDraftDirty: true };
  } catch {
    return undefined;
  }
}
