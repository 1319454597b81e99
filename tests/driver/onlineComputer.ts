/*
 * Runs the application against a simulated service in a temporary home folder that outlives
 * restarts, so a test can close it and open it again on the same files. Whatever the application
 * says is gathered in one string: answers as they arrive, events and log lines when it closes. The
 * search for leaked secrets compares that string and the files in the home with what the service
 * has seen, so it belongs after closing and before removal.
 */
import { mkdtempSync, readdirSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "vitest";
import type { AccountCommand } from "#contract/account/commands.ts";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { type Account, type Service, startService } from "#simulators/service/index.ts";
import { ask, command } from "./bridge.ts";
import { type DrivenApplication, type DrivenWindow, startApplication } from "./index.ts";
import { systemBrowser } from "./systemBrowser.ts";

/** One user's computer, which remembers all that its application has said and written. */
export class OnlineComputer {
  readonly home = mkdtempSync(join(tmpdir(), "velmora-account-"));
  readonly browser = systemBrowser(this.home);
  /**
   * Set by `open`, which must have finished before anything is sent; a later `open` replaces it.
   */
  page!: DrivenWindow;
  private application?: DrivenApplication;
  /** Log lines, events and answers. */
  private said = "";

  /** `secretStore` is the environment that leads to a secret store; without one no sign-in outlives a restart. */
  constructor(
    readonly service: Service,
    private readonly secretStore: Record<string, string> = {},
  ) {}

  get pid(): number | undefined {
    return this.application?.pid;
  }

  window(title: string): Promise<DrivenWindow> {
    return this.application!.window(title);
  }

  async open(environment: Record<string, string> = {}): Promise<void> {
    // Later entries win, so what a test passes to `open` overrides the browser's, the service's
    // and the secret store's variables.
    this.application = await startApplication({
      home: this.home,
      environment: {
        ...this.browser.environment,
        ...this.service.environment,
        ...this.secretStore,
        ...environment,
      },
    });
    this.page = await this.application.window("Velmora");
    // The events are collected inside the page, so they are lost with it unless `close` fetches
    // them first. Those sent before this line are not among them.
    await this.page.evaluate(
      "{ window.heard = []; velmora.onEvent((e) => heard.push(e)); velmoraAccount.onAccountEvent((e) => heard.push(e)); }",
    );
  }

  async close(how: "quit" | "kill" = "quit"): Promise<void> {
    const { application, page } = this;
    if (!application) return;
    // Cleared before the first wait, so that a second `close`, such as the one in `remove`,
    // returns at once even if reading the page fails.
    this.application = undefined;
    try {
      this.said += JSON.stringify([
        await page.evaluate("heard"),
        await ask(page, "bootstrap"),
        await ask(page, "getDiagnostics"),
      ]);
    } finally {
      // A kill comes after the page has been read, since a dead process could no longer answer.
      // `quit` follows in both cases, and the output is taken last, so that it includes what was
      // logged until then.
      if (how === "kill") process.kill(application.pid!, "SIGKILL");
      await application.quit();
      this.said += application.output;
    }
  }

  async remove(): Promise<void> {
    await this.close();
    await removeFolder(this.home);
  }

  async send(asked: AccountCommand) {
    const answer = await command(this.page, asked);
    this.said += JSON.stringify(answer);
    return answer;
  }

  signIn({ email, password }: Pick<Account, "email" | "password">) {
    return this.send({ type: "account.sign-in.password", email, password });
  }

  accountFiles(): string[] {
    return readdirSync(join(this.home, "user-data/account"));
  }

  /** The passwords, tokens, device codes and upload sessions that the service saw and that stand anywhere on this computer. */
  leakedSecrets(): string[] {
    // A request without a password or device code adds nothing: the missing value becomes an empty
    // list, which `flat` drops.
    const sent = this.service.faults.requests().flatMap(({ body }) => {
      const { password, device_code } = (body ?? {}) as Record<string, string | undefined>;
      return [password || [], device_code || []].flat();
    });
    const files = readdirSync(this.home, { recursive: true, withFileTypes: true }).filter((entry) =>
      entry.isFile(),
    );
    // Files are compared as bytes, so binary ones are searched too.
    const places = [
      Buffer.from(this.said),
      ...files.map((file) => readFileSync(join(file.parentPath, file.name))),
    ];
    // The set reports a secret once, however often it was sent. Each is looked for as UTF-8 and as
    // UTF-16, since a file may hold text in either form.
    return [
      ...new Set([
        ...sent,
        ...this.service.state.sessions.tokens(),
        ...this.service.state.storage.sessions.keys(),
      ]),
    ].filter((secret) =>
      places.some((place) => place.includes(secret) || place.includes(secret, 0, "utf16le")),
    );
  }
}

/** Two computers of one trader beside the service, for the length of a test. */
export async function deskAndLaptop(onTestFinished: TestContext["onTestFinished"]) {
  const service = await startService();
  onTestFinished(() => service.stop());
  const [desk, laptop] = [new OnlineComputer(service), new OnlineComputer(service)];
  // Vitest runs these in reverse order, so both computers are removed before the service stops.
  for (const computer of [desk, laptop]) onTestFinished(() => computer.remove());
  return { service, desk, laptop };
}
