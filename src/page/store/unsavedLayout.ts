import type { ClipLayout } from "#model/layouts/layout.ts";
import { normaliseLayouts, sanitiseLayout } from "#model/layouts/sanitiseLayout.ts";
import { sameData } from "#model/sameData.ts";
import { browserStorage } from "../logic/browserStorage.ts";
import { followedLayout } from "../logic/followedLayout.ts";
import type { AppFields } from "./state.ts";

/** Keeps the layout designer's unsaved draft for the next start, as closing the window asks nobody whether to save it. */

type Draft = Pick<AppFields, "layoutDraft">;
type Designed = Draft & Pick<AppFields, "boot">;
const KEY = "velmora.layout.unsaved";

const savedLayout = ({ layoutDraft, boot }: Designed) =>
  boot?.layouts.find(({ id }) => id === layoutDraft?.id);

/** Whether a save would change anything but the time of the last change. */
export function isLayoutUnsaved(state: Designed): boolean {
  const { layoutDraft: draft } = state;
  const saved = savedLayout(state);
  if (!draft || !saved) return draft !== undefined;
  const [now, before] = [draft, saved].map((layout) => sanitiseLayout({ ...layout, updatedAt: "" }, ""));
  return !sameData(now?.layout, before?.layout);
}

export function keepUnsavedLayout(state: Designed): void {
  const { layoutDraft } = state;
  try {
    const before = savedLayout(state);
    if (isLayoutUnsaved(state)) browserStorage()?.setItem(KEY, JSON.stringify({ ...layoutDraft, before }));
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
    return { layoutDraft };
  } catch {
    return undefined;
  }
}
