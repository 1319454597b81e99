import { browserStorage } from "../../logic/browserStorage.ts";

/** Older versions kept the completion only here; the settings are what counts now. */
const WELCOME_COMPLETED_KEY = "velmora.welcome.v1.completed";

export function hasCompletedWelcome(storage = browserStorage()): boolean {
  try {
    return storage?.getItem(WELCOME_COMPLETED_KEY) === "1";
  } catch {
    return false;
  }
}

export function markWelcomeComplete(storage = browserStorage()): boolean {
  try {
    storage?.setItem(WELCOME_COMPLETED_KEY, "1");
    return storage !== undefined;
  } catch {
    return false;
  }
}
