import { useEffect } from "react";
import { connectDeveloperEvents } from "../console/index.ts";
import { activeAccountId, connectAccountEvents, useAccountStore, useVelmoraStore } from "../store/index.ts";

/** Keeps the account store's picture of the account and of the connection current. */
export function useAccountConnection(): void {
  const section = useVelmoraStore((state) => state.boot?.account);
  const accountId = useAccountStore((state) => activeAccountId(state.section));
  const view = useVelmoraStore((state) => state.view);

  useEffect(() => {
    if (section) useAccountStore.getState().adoptBootstrap(section);
  }, [section]);

  useEffect(connectAccountEvents, []);
  useEffect(connectDeveloperEvents, []);

  // A cloud copy or a post may be gone since: on the web site, or by another computer.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each view shows it afresh
  useEffect(() => {
    if (!accountId) return;
    const refresh = () => void useAccountStore.getState().refreshCloudList();
    refresh();
    window.addEventListener("focus", refresh);
    return () => window.removeEventListener("focus", refresh);
  }, [accountId, view]);

  useEffect(() => {
    const report = () => useAccountStore.getState().setOnline(navigator.onLine);
    window.addEventListener("online", report);
    window.addEventListener("offline", report);
    return () => {
      window.removeEventListener("online", report);
      window.removeEventListener("offline", report);
    };
  }, []);
}
