import { useEffect } from "react";
import { useVelmoraStore } from "../store/index.ts";

/** Asks for the core's state once. If only the page's storage knows of a completed welcome, the settings learn of it. */
export function useStartup(welcomeCompletedBefore: boolean): void {
  const started = useVelmoraStore((state) => state.boot !== undefined);
  const recorded = useVelmoraStore((state) => state.boot?.settings.guides.welcomeCompleted === true);

  useEffect(() => {
    const subscription = useVelmoraStore.getState().initialize();
    return () => void subscription.then((end) => end());
  }, []);

  useEffect(() => {
    if (!started || recorded || !welcomeCompletedBefore) return;
    // A failure does no harm: the older flag keeps the welcome away, and the next start tries again.
    useVelmoraStore
      .getState()
      .saveGuideSettings({ welcomeCompleted: true })
      .catch(() => {});
  }, [started, recorded, welcomeCompletedBefore]);
}
