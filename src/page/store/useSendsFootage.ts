import { useAccountStore } from "./account/accountStore.ts";
import { useVelmoraStore } from "./store.ts";

/** Whether recordings leave this computer, for the cloud library or to be rendered in the cloud. */
export function useSendsFootage(): boolean {
  const rendersInCloud = useVelmoraStore((state) => state.boot?.settings.cloudRenderingEnabled === true);
  const syncs = useAccountStore((state) => state.section?.cloud.sync_enabled === true);
  return rendersInCloud || syncs;
}
