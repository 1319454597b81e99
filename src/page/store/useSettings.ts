import { startTransition, useOptimistic } from "react";
import type { AppSettings } from "#model/settings.ts";
import { useVelmoraStore } from "./store.ts";

/** The settings, and how to change them. A change shows at once; when the core has answered, what it then holds. */
export function useSettings() {
  const stored = useVelmoraStore((state) => state.boot?.settings);
  const store = useVelmoraStore((state) => state.updateSettings);
  const [settings, show] = useOptimistic(
    stored,
    (held, patch: Partial<AppSettings>) => held && { ...held, ...patch },
  );
  const change = (patch: Partial<AppSettings>) =>
    startTransition(async () => {
      show(patch);
      await store(patch);
    });
  return { settings, change };
}
