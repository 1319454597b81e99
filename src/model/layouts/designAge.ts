import { sameData } from "../sameData.ts";
import type { ClipLayout } from "./layout.ts";

/**
 * A layout has one id on all computers, and shows everywhere what was changed last. `updatedAt` tells when its design was
 * changed, on whichever computer. This file alone says which of two designs is newer.
 */

const BESIDE_THE_DESIGN = { id: undefined, name: undefined, createdAt: undefined, updatedAt: undefined };

const isSameDesign = (one: ClipLayout, other: ClipLayout): boolean =>
  sameData({ ...one, ...BESIDE_THE_DESIGN }, { ...other, ...BESIDE_THE_DESIGN });

type DesignDate = Pick<ClipLayout, "name" | "updatedAt">;

const timeOf = ({ updatedAt }: Pick<ClipLayout, "updatedAt">): number => Date.parse(updatedAt) || 0;

export function isNewerDesign(one: DesignDate, other: DesignDate): boolean {
  const [first, second] = [one, other].map(timeOf) as [number, number];
  // Two computers may have renamed the same design. Then all have to choose the same name.
  return first > second || (first === second && one.name > other.name);
}

/** Gives way to the layout's own design on every computer that has or gets that. */
export const asOlderDesign = (layout: ClipLayout): ClipLayout => ({
  ...layout,
  updatedAt: new Date(timeOf(layout) - 1).toISOString(),
});

/** Gives way to any other design of the layout, also to one that nobody has changed. */
export const asOldestDesign = (layout: ClipLayout): ClipLayout => ({
  ...layout,
  updatedAt: new Date(0).toISOString(),
});

/** Two designs of a layout are at least this far apart, and each new name is one millisecond newer. */
const DESIGN_STEP_MS = 100;

/** Whether the layout still has the design that it had when its `updatedAt` was this. */
export const hasDesignOf = (updatedAt: string | undefined, layout: ClipLayout | undefined): boolean =>
  updatedAt === layout?.updatedAt ||
  (updatedAt !== undefined &&
    layout !== undefined &&
    Math.abs(timeOf(layout) - Date.parse(updatedAt)) < DESIGN_STEP_MS);

/**
 * When a layout that is saved here now counts as changed. Another name makes it only just newer than the design that it
 * had: what was changed elsewhere since still counts. A change is newer than all that was known of, whatever the clocks say.
 */
export function timeOfChange(layout: ClipLayout, before: ClipLayout | undefined, now: number): string {
  if (!before) return new Date(now).toISOString();
  const known = timeOf(before);
  if (!isSameDesign(layout, before)) return new Date(Math.max(now, known + DESIGN_STEP_MS)).toISOString();
  return new Date(layout.name === before.name ? known : known + 1).toISOString();
}
