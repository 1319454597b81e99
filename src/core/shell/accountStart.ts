import { join } from "node:path";
import type { RuntimeEnvironment } from "#core/account/index.ts";
import type { CaptureControllerOptions } from "#core/capture/index.ts";
import { describeError } from "#core/common/index.ts";
import { type AccountGraph, buildAccountGraph, hydrateAccountGraph } from "#core/online/index.ts";
import type { Shell } from "#desktop/shell.ts";
import type { Services } from "./api/services.ts";

/** Builds the account layer and lets it load in the background. Everything local runs without one. */
export async function startAccountLayer(
  shell: Shell,
  environment: RuntimeEnvironment,
  {
    store,
    clips,
    layouts,
    renderer,
    room,
    isFromBackup,
  }: Pick<Services, "store" | "clips" | "layouts" | "renderer" | "room"> & { isFromBackup: boolean },
  tempRoot: string,
): Promise<AccountGraph | undefined> {
  const { version, packaged, platform } = shell.info;
  const graph = await buildAccountGraph({
    userDataPath: shell.folder("userData"),
    appVersion: version,
    packaged,
    platform,
    env: { ...process.env, VELMORA_APP_ENV: environment },
    keychain: shell.keychain,
    keychainReady: shell.whenReady().then(() => shell.keychain.opened),
    opener: shell,
    isFromBackup,
    library: {
      renderer,
      room,
      getClip: (id) => store.getClip(id),
      getListedClip: (id) => store.getListedClip(id),
      isClipMissing: (id) => store.isClipMissing(id),
      getLayout: (id) => layouts.getLayout(id),
      changeClip: async (id, change) => (store.getListedClip(id) ? clips.apply(id, change) : undefined),
      stagingDirectory: join(tempRoot, "uploads"),
    },
  }).catch((error) =>
    console.warn("[account] The account layer could not be constructed:", describeError(error)),
  );
  if (!graph) return undefined;
  clips.on("changed", ({ id }) => graph.cloud.noteChange(id));
  hydrateAccountGraph(graph).catch((error) =>
    console.warn("[account] Startup hydration failed; running on cached state:", describeError(error)),
  );
  void graph.keychainKnown.then(() => {
    for (const problem of graph.problems) console.warn(`[account] ${problem}`);
  });
  return graph;
}

export const activityHooks = ({
  activity,
}: AccountGraph): Pick<CaptureControllerOptions, "recordTradeActivity" | "recordLevelActivity"> => ({
  recordTradeActivity: (type, session, clip) => activity.recordTrade(type, session, clip),
  recordLevelActivity: (session, clip, change) => activity.recordLevelChange(session, clip, change),
});
