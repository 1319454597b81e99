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

export const emptyGuideSettings = (): GuideSettings => ({ welcomeCompleted: false, tutorials: {} });
