import { useCallback, useEffect, useState } from "react";
import type { CloudRenderSnapshot } from "#contract/desktopApi.ts";
import { desktop } from "../store/desktop.ts";
import { activeAccountId, errorMessage, useAccountStore } from "../store/index.ts";

const POLL_INTERVAL_MS = 10_000;

interface CloudRenderStatus {
  snapshot?: CloudRenderSnapshot;
  error?: string;
}

/** The account's render jobs and this computer's fitness, kept fresh while the component is shown. */
export function useCloudRenderStatus(): CloudRenderStatus & { refresh: () => Promise<void> } {
  const accountId = useAccountStore((state) => activeAccountId(state.section));
  const [status, setStatus] = useState<CloudRenderStatus & { accountId?: string | null }>({});
  const refresh = useCallback(async () => {
    try {
      setStatus({ accountId, snapshot: await desktop().cloudRenderStatus() });
    } catch (failure) {
      const error = errorMessage(failure, "Cloud rendering is unavailable right now.");
      setStatus((last) => ({ ...(last.accountId === accountId && last), accountId, error }));
    }
  }, [accountId]);
  useEffect(() => {
    void refresh();
    const timer = setInterval(refresh, POLL_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [refresh]);
  return { ...(status.accountId === accountId && status), refresh };
}
