import { join } from "node:path";
import { onTestFinished, vi } from "vitest";
import type { AccountCommand } from "#contract/account/commands.ts";
import { type AccountEvent, accountResultSchema } from "#contract/account/results.ts";
import type { Logger } from "#core/common/index.ts";
import { temporaryFolder } from "#core/library/testing/clips.ts";
import { RenderService } from "#core/render/index.ts";
import { ampleRoom } from "#core/shell/testing/ampleRoom.ts";
import type { Keychain } from "#desktop/shell.ts";
import type { ClipRecord } from "#model/clip.ts";
import { type Account, type Service, startService } from "#simulators/service/index.ts";
import { AccountChannel, buildAccountGraph, hydrateAccountGraph } from "../index.ts";

/**
 * One computer beside the service, or beside that of another computer, for the length of a test. Its account layer can be
 * launched again and again.
 */
export async function accountRig(shared?: Service) {
  // Only `Date` is faked. Timers stay real, so timeouts and requests to the service still run
  // while the test sets the time.
  vi.useFakeTimers({ toFake: ["Date"] });
  const userDataPath = temporaryFolder(onTestFinished);
  const service = shared ?? (await startService());
  onTestFinished(async () => {
    vi.useRealTimers();
    // A service that was passed in belongs to the caller, so only one started here is stopped.
    if (!shared) await service.stop();
  });

  const keychain: Keychain = {
    isAvailable: () => true,
    backend: () => "gnome_libsecret",
    // Reversing the bytes makes stored text differ from the plain text and is undone by reversing
    // again: "abc" is kept as "cba".
    encrypt: async (text) => Buffer.from(text).reverse(),
    decrypt: async (bytes) => Buffer.from(bytes).reverse().toString(),
  };
  const opened: string[] = [];
  const opener = { openExternal: async (address: string) => void opened.push(address) };
  const log: string[] = [];
  // An event without fields is logged with the word undefined after it, which matters when a test
  // compares whole lines.
  const note = (event: string, fields?: object) => void log.push(`${event} ${JSON.stringify(fields)}`);
  const logger: Logger = { info: note, warn: note, error: note };

  const library = {
    renderer: new RenderService(),
    getClip: (_id: string): ClipRecord | undefined => undefined,
    // Looks up `getClip` on the object at each call, so a test that replaces `library.getClip`
    // changes both lookups.
    getListedClip: (id: string) => library.getClip(id),
    isClipMissing: () => false,
    getLayout: () => undefined,
    changeClip: async () => {},
    stagingDirectory: join(userDataPath, "uploads"),
    room: ampleRoom,
  };

  /** `waits`: until the service has answered what a start asks it. */
  async function launch(
    env: Record<string, string> = service.environment,
    keychainReady?: Promise<void>,
    waits = true,
    { isFromBackup = false } = {},
  ) {
    const application = { userDataPath, appVersion: "1.2.3", packaged: false, platform: "linux" };
    const graph = (await buildAccountGraph({
      ...application,
      env,
      keychain,
      keychainReady,
      opener,
      isFromBackup,
      library,
      logger,
    }))!;
    onTestFinished(graph.dispose);
    const events: AccountEvent[] = [];
    const channel = new AccountChannel(
      graph,
      (event) => events.push(event),
      () => [],
      logger,
    );
    // Hydration starts in either case. With `waits` false the launch returns while it is still
    // running, so a test can look at the state in between.
    const hydrated = hydrateAccountGraph(graph);
    if (waits) await hydrated;
    /** Every answer has to keep the contract. */
    const send = async (command: AccountCommand) => accountResultSchema.parse(await channel.answer(command));
    const signIn = ({ email, password }: Account = service.trader) =>
      send({ type: "account.sign-in.password", email, password });
    // The helpers are added to the graph itself, not to a copy.
    return Object.assign(graph, { events, send, signIn });
  }

  return {
    ...service,
    service,
    keychain,
    library,
    opener,
    opened,
    log,
    launch,
    file: (name: string) => join(userDataPath, "account", name),
    /** Sets the clock of the computer and the service forward. */
    pass: (seconds: number) => vi.setSystemTime(Date.now() + seconds * 1000),
  };
}
