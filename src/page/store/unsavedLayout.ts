import type { ClipLayout } from "#model/layouts/layout.ts";
import { normaliseLayouts } from "#model/layouts/sanitiseLayout.ts";
import { browserStorage } from "../logic/browserStorage.ts";
import { followedLayout } from "../logic/followedLayout.ts";
import type { AppFields } from "./state.ts";

/** Keeps the layout designer's unsaved draft for the next start, as closing the window asks nobody whether to save it. */

type Draft = Pick<AppFields, "layoutDraft" | "layoutDraftDirty">;
const KEY = "velmora.layout.unsaved";

export function keepUnsavedLayout({
  layoutDraft,
  layoutDraftDirty,
  boot,
}: Draft & Pick<AppFields, "boot">): void {
  try {
    const before = boot?.layouts.find(({ id }) => id === layoutDraft?.id);
    if (layoutDraft && layoutDraftDirty)
      browserStorage()?.setItem(KEY, JSON.stringify({ ...layoutDraft, before }));
    else browserStorage()?.removeItem(KEY);
  } catch {
    // Without a storage the draft is only not there at the next start.
  }
}

export function readUnsavedLayout(layouts: readonly ClipLayout[]): Draft | undefined {
  try {
    const kept: (ClipLayout & { before?: ClipLayout }) | null = JSON.parse(
      browserStorage()?.getItem(KEY) ?? "null",
    );
    if (!kept) return undefined;
    // A layout without a name counts as damaged, but a draft may have none yet: so it is checked under another.
    const [layout] = normaliseLayouts([{ ...kept, name: "Draft" }], new Date().toISOString()).layouts;
    if (!layout) return undefined;
    const draft = { ...layout, name: kept.name };
    const after = layouts.find(({ id }) => id === layout.id);
    const layoutDraft = kept.before && after ? followedLayout(draft, kept.before, after) : draft;
    return { layoutDraft, layoutDraftDirty: true };
  } catch {
    return undefined;
  }
}
