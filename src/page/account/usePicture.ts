import { useEffect, useState } from "react";
import { useAccountStore } from "../store/index.ts";

/** A picture of the service. One that did not load is tried again when the connection returns. */
export function usePicture(address: string | null | undefined) {
  const online = useAccountStore((state) => state.online);
  const [failed, setFailed] = useState<string>();
  useEffect(() => {
    if (online) setFailed(undefined);
  }, [online]);
  return address && address !== failed ? { src: address, onError: () => setFailed(address) } : undefined;
}
