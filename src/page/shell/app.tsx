/*
 * Chooses the one screen that fills the window through a chain of early returns: loading, startup
 * failure, welcome, account gate, and the workspace last. The startup, account, source and
 * shortcut hooks stand above those returns, so they keep working while the screens change and
 * React meets the same hooks on each render.
 */
import { useState } from "react";
import { useShallow } from "zustand/react/shallow";
import { appGate } from "../account/appGate.ts";
import { AuthScreen } from "../account/signIn/authScreen.tsx";
import { hasCompletedWelcome } from "../guides/welcome/completion.ts";
import { useAccountStore, useVelmoraStore } from "../store/index.ts";
import { onDemand } from "../ui/index.ts";
import { LoadingScreen, StartupError } from "./startScreens.tsx";
import { useAccountConnection } from "./useAccountConnection.ts";
import { useCaptureShortcut } from "./useCaptureShortcut.ts";
import { useSourceRefresh } from "./useSourceRefresh.ts";
import { useStartup } from "./useStartup.ts";
import { Workspace } from "./workspace.tsx";

const WelcomeCarousel = onDemand(
  async () => (await import("../guides/welcome/welcomeCarousel.tsx")).WelcomeCarousel,
  <LoadingScreen />,
);

/** Decides which one screen fills the window. */
export function App() {
  // Passing the function itself lets React call it once, at mount. A welcome finished later shows
  // through `completed`, which follows the store.
  const [completedBefore] = useState(hasCompletedWelcome);
  const loading = useVelmoraStore((state) => state.loading);
  const started = useVelmoraStore((state) => state.boot !== undefined);
  const startupError = useVelmoraStore((state) => state.startupError);
  const completed = useVelmoraStore((state) => state.boot?.settings.guides.welcomeCompleted === true);
  const { initialize, saveGuideSettings } = useVelmoraStore.getState();
  const gate = useAccountStore(
    useShallow((account) => appGate({ ...account, unavailableReason: account.unavailable })),
  );
  // Either record is enough. With `completedBefore` true and settings that still say false, the
  // carousel stays away while `useStartup` saves the flag.
  const welcomePending = !completedBefore && !completed;

  useStartup(completedBefore);
  useAccountConnection();
  useSourceRefresh();
  useCaptureShortcut(!welcomePending);

  if (loading) return <LoadingScreen />;
  if (!started) return <StartupError message={startupError} retry={initialize} />;
  if (welcomePending) {
    return <WelcomeCarousel onComplete={() => saveGuideSettings({ welcomeCompleted: true })} />;
  }
  if (gate.kind === "loading") return <LoadingScreen />;
  if (gate.kind === "auth") return <AuthScreen {...gate} />;
  return <Workspace />;
}
