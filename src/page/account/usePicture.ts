import { useEffect, useState } from "react";
import { useAccountStore } from "../store/index.ts";

/** A picture from the internet. If it fails to load it is left out until its address or the connection changes. */
export function usePicture(address: string | null | undefined) {
  const online = useAccountStore((state) => state.online);
  const [failed, setFailed] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these is a reason to try again
  useEffect(() => setFailed(false), [address, online]);
  return address && !failed ? { src: address, onError: () => setFailed(true) } : undefined;
}
