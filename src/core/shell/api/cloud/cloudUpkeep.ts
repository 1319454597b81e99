import { dirname } from "node:path";
import type { DesktopNotice } from "#contract/desktopApi.ts";
import type { CloudRenderService, RemoteClipLibrary } from "#core/cloud/index.ts";
import type { AccountGraph } from "#core/online/index.ts";

const RESUME_INTERVAL_MS = 30_000;
const LISTING_INTERVAL_MS = 60_000;

/** Keeps the cloud's clips listed and its renders going: regularly, and whenever the account changes. */
export function startCloudUpkeep(
  account: AccountGraph,
  remote: RemoteClipLibrary,
  renders: CloudRenderService,
  notify: (notice: DesktopNotice) => void,
) {
  const { session, state } = account;
  let pageListens = false;
  const list = () => void remote.refresh().catch(() => {});
  const resume = () => {
    renders.snapshot().catch(() => {});
    void renders.resume();
  };
  const tellLosses = async () => {
    const { journal } = account.cloud;
    if (await journal.takeLoss())
      notify({
        level: "warning",
        title: "Your upload queue could not be read",
        message:
          "Clips that were waiting to be uploaded or posted are not sent until you ask for it again. " +
          `The damaged file stays in ${dirname(journal.filePath)}.`,
      });
    if (session.accountId && (await state.takeLostConsents()))
      notify({
        level: "warning",
        title: "Cloud sync is off",
        message:
          "Velmora could not read what you had chosen. Nothing is uploaded until you turn cloud sync on again in Settings.",
      });
  };
  const followAccount = () => {
    list();
    renders.accountChanged();
    if (!pageListens) return;
    // What these say is not to go unheard.
    resume();
    void tellLosses();
  };
  const timers = [setInterval(list, LISTING_INTERVAL_MS), setInterval(resume, RESUME_INTERVAL_MS)];
  for (const timer of timers) timer.unref();
  session.on("status", followAccount).on("account", followAccount);
  state.on("change", list);
  list();

  return {
    pageArrived(): void {
      pageListens = true;
      followAccount();
    },
    stop(): void {
      for (const timer of timers) clearInterval(timer);
      session.off("status", followAccount).off("account", followAccount);
      state.off("change", list);
      renders.dispose();
      remote.dispose();
    },
  };
}
