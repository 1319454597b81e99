import { useEffect } from "react";
import { connectDeveloperEvents } from "../console/index.ts";
import { activeAccountId, connectAccountEvents, useAccountStore, useVelmoraStore } from "../store/index.ts";

/** Keeps the account store's picture of the account and of the connection current. */
export function useAccountConnection(): void {
  const section = useVelmoraStore((state) => state.boot?.account);
  const isKnown = useAccountStore(({ section, unavailable }) => section !== null && !unavailable);
  const accountId = useAccountStore((state) => activeAccountId(state.section));

  useEffect(() => {
    if (section) useAccountStore.getState().adoptBootstrap(section);
  }, [section]);

  useEffect(connectAccountEvents, []);
  useEffect(connectDeveloperEvents, []);

  // The list is read once for each account. From then on pushed events keep it current.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each account has a list of its own
  useEffect(() => {
    if (isKnown) void useAccountStore.getState().refreshCloudList();
  }, [isKnown, accountId]);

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
