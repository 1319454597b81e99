import { readFlag, setFlag } from "../../logic/browserStorage.ts";

/** From before the settings had it. Now they count. */
const WELCOME_COMPLETED_KEY = "velmora.welcome.v1.completed";

export const hasCompletedWelcome = (): boolean => readFlag(WELCOME_COMPLETED_KEY);
export const markWelcomeComplete = (): void => setFlag(WELCOME_COMPLETED_KEY);
