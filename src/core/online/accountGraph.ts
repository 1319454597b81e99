import { mkdir } from "node:fs/promises";
import { hostname } from "node:os";
import { join } from "node:path";
import {
  AccountApiClient,
  AccountCache,
  AccountState,
  ActivityService,
  accountDirectoryFor,
  apiOriginFor,
  CredentialStore,
  type Environment,
  loadInstallation,
  runtimeEnvironmentFor,
  SessionManager,
  SitePages,
  siteOriginFor,
} from "#core/account/index.ts";
import {
  AccountQueues,
  holdBackJournals,
  LibrarySources,
  type LibrarySourcesOptions,
  readCloudProject,
  safeStorageSecretBox,
  sessionAddressCheck,
} from "#core/cloud/index.ts";
import { consoleLogger, describeError, type Logger } from "#core/common/index.ts";
import { StaffConsole } from "#core/console/index.ts";
import type { Keychain, Shell } from "#desktop/shell.ts";
import type { ClipRecord, ListedClip } from "#model/clip.ts";

export interface AccountGraphInput {
  userDataPath: string;
  appVersion: string;
  packaged: boolean;
  platform: string;
  env: Environment;
  keychain: Keychain;
  /** Until then the keychain counts as unavailable. Reading and saving a sign-in wait for it, the window does not. */
  keychainReady?: Promise<void>;
  opener: Pick<Shell, "openExternal">;
  /** The folder has come back from a backup since the last start. */
  isFromBackup?: boolean;
  /** The local library, as far as uploads need it. */
  library: Omit<LibrarySourcesOptions, "cloudAccountId" | "getCloudProject"> & {
    getClip(clipId: string): ClipRecord | undefined;
    getListedClip(clipId: string): ListedClip | undefined;
    isClipMissing(clipId: string): boolean;
  };
  logger?: Logger;
}

export type AccountGraph = NonNullable<Awaited<ReturnType<typeof buildAccountGraph>>>;

/** Builds every service of the account layer; nothing when it has no folder to work in. Sends no request. */
export async function buildAccountGraph(input: AccountGraphInput) {
  const { userDataPath, appVersion, packaged, platform, keychain, logger = consoleLogger("account") } = input;
  const directory = accountDirectoryFor(input);
  // One computer is one installation, whatever the environment.
  const installationDirectory = join(userDataPath, "account");
  try {
    for (const folder of [directory, installationDirectory]) await mkdir(folder, { recursive: true });
  } catch (error) {
    logger.warn("account_directory_unavailable", { error: describeError(error) });
    return undefined;
  }

  const installation = await loadInstallation(
    installationDirectory,
    { hostname: hostname(), platform },
    logger,
  );
  const credentials = new CredentialStore(directory, keychain, platform, logger, input.keychainReady);
  const problems: string[] = [];

  function resolveOrigin(name: "api" | "site", originFor: typeof apiOriginFor): string {
    try {
      return originFor(input);
    } catch (error) {
      problems.push(`VELMORA_${name.toUpperCase()}_ORIGIN was ignored because it is not a valid origin.`);
      logger.warn(`${name}_origin_invalid`, { error: describeError(error) });
      return originFor({ packaged, env: { VELMORA_APP_ENV: input.env.VELMORA_APP_ENV } });
    }
  }
  const baseUrl = resolveOrigin("api", apiOriginFor);
  const siteOrigin = resolveOrigin("site", siteOriginFor);

  const installationId = installation.id;
  const api = new AccountApiClient({ baseUrl, appVersion, installationId, logger });
  const pages = new SitePages(input.opener, siteOrigin, logger);
  const session = new SessionManager({ api, credentials, installation, appVersion, pages, logger });
  const accountId = () => session.accountId;
  const activity = new ActivityService({
    directory,
    api,
    accountId,
    installationId,
    appVersion,
    platform,
    logger,
  });
  session.on("status", () => void activity.flush());
  const cache = new AccountCache(directory, logger);
  const isCopied = await cache.load();
  // What these settings still owe may have been done and taken back since, or another computer goes on with it.
  if (input.isFromBackup || isCopied) {
    await holdBackJournals(directory);
    await cache.askAnew();
  }
  const state = new AccountState(cache, api, session, logger);
  const secretBox = safeStorageSecretBox(keychain);
  const checkSessionAddress = sessionAddressCheck(
    runtimeEnvironmentFor(input) === "development" ? api.origin : undefined,
  );
  const queueOptions = {
    directory,
    secretBox,
    accountId,
    api,
    gate: state,
    clips: input.library,
    sources: new LibrarySources({
      ...input.library,
      cloudAccountId: accountId,
      getCloudProject: (clipId) => readCloudProject(api, clipId),
    }),
    checkSessionAddress,
    appVersion,
    siteOrigin,
    logger,
  };
  const cloudQueues = new AccountQueues(queueOptions, cache.facts.account_id);
  state.attachCloud(cloudQueues);
  const keychainKnown = Promise.resolve(input.keychainReady).then(() => {
    const { reason } = credentials.persistence();
    if (reason) problems.push(reason);
    // The page is told anew, as it shows how a sign-in is kept.
    void state.hydrate();
  });
  const staff = new StaffConsole(api, state, session, logger);

  return {
    directory,
    siteOrigin,
    logger,
    /** Sentences for the log. What is wrong with the keychain is among them only once `keychainKnown` has settled. */
    problems,
    keychainKnown,
    api,
    session,
    activity,
    pages,
    state,
    cloudQueues,
    /** The upload queue of whoever is signed in, or was last, as their clips are still in the cloud. */
    get cloud() {
      return cloudQueues.current;
    },
    secretBox,
    checkSessionAddress,
    staff,
    async dispose(): Promise<void> {
      staff.live.dispose();
      session.cancelSignIn();
      session.removeAllListeners();
      await Promise.all([state.dispose(), activity.dispose(), cloudQueues.dispose(), session.close()]);
    },
  };
}

/** Loads what each part has saved, even when another one fails, and then asks the service for news. Never fails. */
export async function hydrateAccountGraph(graph: AccountGraph): Promise<void> {
  const steps: Record<string, () => Promise<unknown>> = {
    "its saved sign-in": () => graph.session.hydrate(),
    "its activity outbox": () => graph.activity.load(),
    "its upload queue": () => graph.cloud.journal.load(),
    "its saved account details": () => graph.state.hydrate(),
  };
  for (const [step, run] of Object.entries(steps))
    await run().catch((error) => {
      graph.problems.push(
        `The account layer could not complete ${step}; Velmora is running with what it had.`,
      );
      graph.logger.warn("account_hydrate_step_failed", { step, error: describeError(error) });
    });
  if (graph.session.currentStatus !== "active") return;
  await graph.state.refresh();
  // Also when the service could not be asked: the queue goes on by the saved facts.
  await graph.cloudQueues
    .refreshGate()
    .catch((error) => graph.logger.info("account_refresh_deferred", { error: describeError(error) }));
}
