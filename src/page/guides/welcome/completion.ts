import { readFlag, setFlag } from "../../logic/browserStorage.ts";

/** The page's storage tells it from before the settings did, which are what counts now. */
const WELCOME_COMPLETED_KEY = "velmora.welcome.v1.completed";

export const hasCompletedWelcome = (): boolean => readFlag(WELCOME_COMPLETED_KEY);
export const markWelcomeComplete = (): void => setFlag(WELCOME_COMPLETED_KEY);
