import { useVelmoraStore } from "./store.ts";

/** The settings as the core holds them, and how to change them. */
export const useSettings = () => ({
  settings: useVelmoraStore((state) => state.boot?.settings),
  change: useVelmoraStore((state) => state.updateSettings),
});
