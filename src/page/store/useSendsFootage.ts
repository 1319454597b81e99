import { useAccountStore } from "./account/accountStore.ts";
import { useVelmoraStore } from "./store.ts";

/** Recordings do not only stay on this computer: they go to the cloud library, or are rendered in the cloud. */
export function useSendsFootage(): boolean {
  const rendersInCloud = useVelmoraStore((state) => state.boot?.settings.cloudRenderingEnabled === true);
  const syncs = useAccountStore((state) => state.section?.cloud.sync_enabled === true);
  return rendersInCloud || syncs;
}
