import { type ReactNode, useEffect, useMemo, useRef, useState } from "react";
import type { TutorialId, TutorialProgress } from "#model/guides.ts";
import { browserStorage } from "../../logic/browserStorage.ts";
import { useVelmoraStore } from "../../store/index.ts";
import { type AccountProgress, presentStep, progressToTakeOver, readTutorialProgress } from "./progress.ts";
import { TutorialContext } from "./tutorialContext.tsx";
import { TutorialPanel } from "./tutorialPanel.tsx";
import { TUTORIALS } from "./tutorials.ts";
import { useScreen } from "./useScreen.ts";

export interface TutorialProviderProps {
  /** Whose progress counts. */
  accountId: string;
  page: TutorialId;
  captureActive: boolean;
  suspended: boolean;
  children: ReactNode;
}

const SAVE_FAILED = "Guide progress could not be saved. Please try again.";
const NO_PROGRESS: AccountProgress = {};

/**
 * Shows the guided tour of each screen until it was finished or skipped. Each account has a progress of its own. The
 * screens inside are not built anew when the account changes, since its details may arrive while somebody works.
 */
export function TutorialProvider({
  accountId,
  page,
  captureActive,
  suspended,
  children,
}: TutorialProviderProps) {
  const older = useMemo(() => readTutorialProgress(browserStorage(), accountId), [accountId]);
  const stored = useVelmoraStore((state) => state.boot?.settings.guides.tutorials[accountId] ?? NO_PROGRESS);
  const screen = useScreen(page);
  const [saving, setSaving] = useState(false);
  const [problem, setProblem] = useState<string>();
  const saveUnderWay = useRef(false);
  const focusPanel = useRef(false);
  const [replays, setReplays] = useState(0);
  useEffect(ignoreSecondPresses, []);

  useEffect(() => {
    setProblem(undefined);
    const missing = progressToTakeOver(
      older,
      useVelmoraStore.getState().boot?.settings.guides.tutorials[accountId] ?? {},
    );
    if (Object.keys(missing).length === 0) return;
    useVelmoraStore
      .getState()
      .saveGuideSettings({ tutorials: { [accountId]: missing } })
      .catch(() => setProblem(SAVE_FAILED));
  }, [older, accountId]);

  const tutorial = screen?.tutorial ?? page;
  const saved = stored[tutorial] ?? older[tutorial];
  const wanted = saved === undefined || saved.status === "active";
  const free = !captureActive && !suspended && !screen?.otherModalOpen;
  const target =
    wanted && free && screen ? presentStep(TUTORIALS[tutorial], saved?.step, screen.targets) : undefined;

  /** Answers whether the progress was stored. A save asked for while one is under way is dropped. */
  const save = async (progress: TutorialProgress): Promise<boolean> => {
    if (saveUnderWay.current) return false;
    saveUnderWay.current = true;
    setSaving(true);
    setProblem(undefined);
    try {
      await useVelmoraStore
        .getState()
        .saveGuideSettings({ tutorials: { [accountId]: { [tutorial]: progress } } });
      return true;
    } catch {
      setProblem(SAVE_FAILED);
      return false;
    } finally {
      saveUnderWay.current = false;
      setSaving(false);
    }
  };

  const replay = async () => {
    await save({ status: "active", step: TUTORIALS[tutorial].steps[0]!.id });
    // Draws a new panel, which scrolls to its target and takes the focus, even if the first step was shown already.
    focusPanel.current = true;
    setReplays((count) => count + 1);
  };

  return (
    <TutorialContext value={{ active: target !== undefined, replay, hasSteps: screen?.targets.length !== 0 }}>
      {children}
      {screen && target && (
        <TutorialPanel
          key={replays}
          tutorial={tutorial}
          target={target}
          screen={screen}
          saving={saving}
          problem={problem}
          focusPanel={focusPanel}
          save={save}
        />
      )}
    </TutorialContext>
  );
}

/** A press in the tour moves its panel away, and the second one of a double click is meant for nothing under it. */
function ignoreSecondPresses(): () => void {
  let wasInTour = false;
  const press = (event: MouseEvent) => {
    if (event.detail < 2) wasInTour = (event.target as Element).closest("[data-tutorial-ui]") !== null;
    else if (wasInTour) {
      event.preventDefault();
      event.stopPropagation();
    }
  };
  const kinds = ["mousedown", "click"] as const;
  for (const kind of kinds) window.addEventListener(kind, press, true);
  return () => {
    for (const kind of kinds) window.removeEventListener(kind, press, true);
  };
}
