import type { CloudRenderService, RemoteClipLibrary } from "#core/cloud/index.ts";
import type { AccountGraph } from "#core/online/index.ts";
import type { RenderingSwitch } from "./renderingSwitch.ts";

const RESUME_INTERVAL_MS = 30_000;
const LOOK_INTERVAL_MS = 60_000;

/** Keeps the cloud's clips listed and its renders going: regularly, and whenever the account changes. */
export function startCloudUpkeep(
  account: AccountGraph,
  remote: RemoteClipLibrary,
  renders: CloudRenderService,
  rendering: RenderingSwitch,
  settleWishes: () => Promise<void>,
) {
  const { session, state } = account;
  remote.attachExports(renders);
  const list = () => void remote.refresh().catch(() => {});
  const followSetting = () => renders.snapshot().catch(() => {});
  const resume = async () => {
    // Cloud rendering may have been switched off on another computer.
    await Promise.all([followSetting(), account.cloud.journal.load().catch(() => {})]);
    await renders.resume();
  };
  const followState = () => {
    list();
    renders.obeyGate();
  };
  const followAccount = () => {
    followState();
    void settleWishes();
    void followSetting();
  };
  const look = () => {
    list();
    void state.lookForOff().catch(() => {});
  };
  /** This computer may be closed right after a post. */
  const sendNews = () => void remote.sendNews();
  const timers = [setInterval(look, LOOK_INTERVAL_MS), setInterval(resume, RESUME_INTERVAL_MS)];
  for (const timer of timers) timer.unref();
  session.on("status", followAccount).on("account", followAccount);
  state.on("change", followState).on("other-account", rendering.forgetAccount).on("signed-in", settleWishes);
  account.cloudQueues.on("posted", sendNews);
  list();
  void settleWishes();

  return {
    /** Renders go on once the page listens; earlier, it would miss the first notices. */
    pageArrived(): void {
      list();
      void resume();
    },
    stop(): void {
      for (const timer of timers) clearInterval(timer);
      session.off("status", followAccount).off("account", followAccount);
      state
        .off("change", followState)
        .off("other-account", rendering.forgetAccount)
        .off("signed-in", settleWishes);
      account.cloudQueues.off("posted", sendNews);
      renders.dispose();
      remote.dispose();
    },
  };
}
