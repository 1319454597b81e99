import type { TutorialModel } from "#contract/panels.ts";
import type { TutorialStep } from "./tours.ts";
import { NativeTutorialProgress } from "./tutorialProgress.ts";

/** The guided tour of one panel, for whoever is signed in at the moment. */
export class PanelTour {
  private readonly progress: NativeTutorialProgress;
  private drawnFor?: string;

  constructor(
    private readonly accountId: () => string | undefined,
    path: string,
    steps: readonly TutorialStep[],
  ) {
    this.progress = new NativeTutorialProgress(path, steps);
  }

  current(): TutorialModel | undefined {
    return this.progress.model(this.accountId());
  }

  /** To be called whenever the panel is drawn: a press answers what was drawn, not what an account sees later. */
  noteDrawn(): void {
    this.drawnFor = this.accountId();
  }

  /** True when the press counts and the panel has something new to draw. */
  press(action: string): boolean {
    const accountId = this.accountId();
    return accountId === this.drawnFor && this.progress.action(accountId, action);
  }
}
