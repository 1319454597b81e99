import { z } from "zod";
import { isRecord } from "./isRecord.ts";

/** Which explanations the user has seen: the welcome carousel, and the guided tours per account. */

export const TUTORIAL_IDS = [
  "home",
  "library",
  "capture",
  "profile",
  "templates",
  "settings",
  "editor",
  "source-picker",
  "layout-editor",
  "developer",
  "cloud-rendering",
] as const;
export type TutorialId = (typeof TUTORIAL_IDS)[number];

export interface TutorialProgress {
  status: "active" | "completed" | "skipped";
  /** The id of the step the user reached. */
  step: string;
}

export interface GuideSettings {
  welcomeCompleted: boolean;
  /** Per account key, the progress of each tour. */
  tutorials: Record<string, Partial<Record<TutorialId, TutorialProgress>>>;
}

const MAX_ACCOUNTS_PER_PATCH = 256;

// biome-ignore lint/suspicious/noControlCharactersInRegex: an identifier must hold none of them
const CONTROL_CHARACTERS = /[\u0000-\u001f\u007f]/;

const stableIdentifier = (maximum: number) =>
  z
    .string()
    .refine(
      (text) =>
        text.length > 0 && text.length <= maximum && text === text.trim() && !CONTROL_CHARACTERS.test(text),
      "Expected a nonempty stable identifier",
    );

const accountKeySchema = stableIdentifier(256).refine(
  (key) => !["__proto__", "prototype", "constructor"].includes(key),
  "Reserved account identifier",
);

export const tutorialProgressSchema = z.strictObject({
  status: z.enum(["active", "completed", "skipped"]),
  step: stableIdentifier(160),
});

/** Stands before a record schema, which would pass over an own "__proto__" silently. */
const plainMap = z
  .custom<Record<string, unknown>>(isRecord, "Expected an object")
  .refine((value) => !Object.hasOwn(value, "__proto__"), "Reserved identifier");

export const guideSettingsPatchSchema = z.strictObject({
  welcomeCompleted: z.boolean().optional(),
  tutorials: plainMap
    .refine(
      (value) => Object.keys(value).length <= MAX_ACCOUNTS_PER_PATCH,
      "Too many accounts in one guide update",
    )
    .pipe(
      z.record(
        accountKeySchema,
        plainMap.pipe(z.partialRecord(z.enum(TUTORIAL_IDS), tutorialProgressSchema)),
        { error: (issue) => (issue.code === "invalid_key" ? issue.issues[0]?.message : undefined) },
      ),
    )
    .optional(),
});

/** Reads stored guides of any shape: what cannot be read is dropped, the rest kept. */
export function normaliseGuideSettings(raw: unknown): GuideSettings {
  const guides: GuideSettings = { welcomeCompleted: false, tutorials: {} };
  if (!isRecord(raw)) return guides;
  guides.welcomeCompleted = raw.welcomeCompleted === true;
  if (!isRecord(raw.tutorials)) return guides;
  for (const [account, stored] of Object.entries(raw.tutorials)) {
    if (!accountKeySchema.safeParse(account).success || !isRecord(stored)) continue;
    const progress: GuideSettings["tutorials"][string] = {};
    for (const id of TUTORIAL_IDS) {
      const read = tutorialProgressSchema.safeParse(stored[id]);
      if (read.success) progress[id] = read.data;
    }
    guides.tutorials[account] = progress;
  }
  return guides;
}

/** Lays a patch over the stored guides; fails with the first fault of a patch that breaks the rules. */
export function mergeGuideSettings(previous: unknown, patch?: unknown): GuideSettings {
  const guides = normaliseGuideSettings(previous);
  if (patch === undefined) return guides;
  const checked = guideSettingsPatchSchema.safeParse(patch);
  if (!checked.success) throw new TypeError(checked.error.issues[0]?.message ?? "Invalid guide settings");
  const { welcomeCompleted, tutorials = {} } = checked.data;
  guides.welcomeCompleted = welcomeCompleted ?? guides.welcomeCompleted;
  for (const [account, progress] of Object.entries(tutorials))
    guides.tutorials[account] = { ...guides.tutorials[account], ...progress };
  return guides;
}
