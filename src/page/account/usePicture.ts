import { useEffect, useState } from "react";
import { useAccountStore } from "../store/index.ts";

const RETRY_MS = 30_000;

/** A picture of the service. One that did not load is tried again by and by, and at once when the connection returns. */
export function usePicture(address: string | null | undefined) {
  const online = useAccountStore((state) => state.online);
  const [failed, setFailed] = useState<string>();
  useEffect(() => {
    if (online) setFailed(undefined);
  }, [online]);
  useEffect(() => {
    if (!failed || failed !== address) return;
    // Out of sight: what stands in for the picture is not to flicker.
    const retry = setInterval(() => {
      const picture = new Image();
      picture.referrerPolicy = "no-referrer";
      picture.onload = () => setFailed(undefined);
      picture.src = failed;
    }, RETRY_MS);
    return () => clearInterval(retry);
  }, [failed, address]);
  return address && address !== failed ? { src: address, onError: () => setFailed(address) } : undefined;
}
