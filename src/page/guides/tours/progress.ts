import { type GuideSettings, TUTORIAL_IDS, tutorialProgressSchema } from "#model/guides.ts";
import type { Tutorial } from "./tutorials.ts";

/** How far one account has come in each tour. */
export type AccountProgress = GuideSettings["tutorials"][string];

const tutorialStorageKey = (accountKey: string): string =>
  `velmora.tutorials.v1.${encodeURIComponent(accountKey)}`;

/** The page's storage has the progress from before the settings had it. What cannot be read counts as none. */
export function readTutorialProgress(storage: Storage | undefined, accountKey: string): AccountProgress {
  const progress: AccountProgress = {};
  try {
    const stored: unknown = JSON.parse(storage?.getItem(tutorialStorageKey(accountKey)) ?? "{}");
    if (typeof stored !== "object" || stored === null || Array.isArray(stored)) return {};
    const entries = new Map<string, unknown>(Object.entries(stored));
    for (const id of TUTORIAL_IDS) {
      const { status, step } = Object(entries.get(id)) as { status?: unknown; step?: unknown };
      const read = tutorialProgressSchema.safeParse({ status, step });
      if (read.success) progress[id] = read.data;
    }
  } catch {
    return {};
  }
  return progress;
}

/** The older progress that the settings do not know yet. */
export function progressToTakeOver(older: AccountProgress, stored: AccountProgress): AccountProgress {
  return Object.fromEntries(Object.entries(older).filter(([id]) => !Object.hasOwn(stored, id)));
}

/** The first step on screen at or after the saved one, else the last before it. */
export function presentStep<Target extends { index: number }>(
  { steps }: Tutorial,
  savedStep: string | undefined,
  present: readonly Target[],
): Target | undefined {
  const wanted = Math.max(
    0,
    steps.findIndex((step) => step.id === savedStep),
  );
  return present.find((target) => target.index >= wanted) ?? present.at(-1);
}
