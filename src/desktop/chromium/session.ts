import { setTimeout as sleep } from "node:timers/promises";
import type { PagePermission, PageSession } from "../shell.ts";
import { Browser, type BrowserOptions } from "./browser.ts";

const PROFILE_WAIT_MS = 5000;
const ANSWER_WAIT_MS = 60_000;
const TRY_AGAIN_MS = 250;
const NOT_STARTED = "Chromium, which shows Velmora's windows, did not start.";

/** What Chromium complains of when another try would not help, and what its user can do. */
function remedyFor(complaints: string): string | undefined {
  if (complaints.includes("No usable sandbox"))
    return `${NOT_STARTED} It finds no sandbox: install the package chromium-sandbox and start Velmora again.`;
  if (complaints.includes("Missing X server")) {
    const name = process.env.DISPLAY ? "DISPLAY" : "WAYLAND_DISPLAY";
    return `Velmora cannot open its window: no display answers at ${name}=${process.env[name]}. Start it from a terminal on the desktop, or without a window: put "env -u ${name}" before the command.`;
  }
  return undefined;
}

/** What Chromium calls each permission. It refuses names that its version does not know. */
const PERMISSIONS: Record<PagePermission, string[]> = {
  camera: ["camera"],
  microphone: ["microphone"],
  "clipboard-write": ["clipboard-write"],
  other: [
    "accelerometer",
    "background-sync",
    "captured-surface-control",
    "clipboard-read",
    "display-capture",
    "geolocation",
    "idle-detection",
    "keyboard-lock",
    "local-fonts",
    "midi",
    "nfc",
    "notifications",
    "payment-handler",
    "persistent-storage",
    "pointer-lock",
    "screen-wake-lock",
    "speaker-selection",
    "storage-access",
    "window-management",
  ],
};
/** The pages load media from this machine. */
const LOOPBACK_PERMISSIONS = ["loopback-network", "local-network-access"];

/**
 * The pages that share storage, permissions and response headers. Each session is a Chromium with a profile of its
 * own, which runs while it has pages.
 */
export class ChromiumSession implements PageSession {
  headers: Record<string, string> = {};
  private rule: (permission: PagePermission) => boolean = () => false;
  private running?: Promise<Browser>;
  private process?: Browser;
  /** The Chromium that has been given the rule. One that is still starting gets it once it answers. */
  private ruled?: Browser;
  private pages = 0;
  private stops = 0;
  private ending: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly options: () => Promise<BrowserOptions>,
    private readonly prepare: (browser: Browser, session: ChromiumSession) => Promise<unknown>,
  ) {}

  start(): Promise<Browser> {
    this.running ??= this.launch();
    return this.running;
  }

  /** Keeps Chromium running for one more page, until `release` is called for it. */
  hold(): Promise<Browser> {
    this.pages++;
    return this.start();
  }

  /** Ends Chromium after its last page. It would end by itself then, but not in order. */
  release(): void {
    this.pages--;
    if (this.pages === 0) void this.stop();
  }

  /**
   * Tries for a while: after a crash of the application, the Chromium that was left behind still holds the profile
   * until it has ended.
   */
  private async launch(): Promise<Browser> {
    const stops = this.stops;
    const [options] = await Promise.all([this.options(), this.ending]);
    for (const end = Date.now() + PROFILE_WAIT_MS; this.stops === stops; ) {
      const browser = new Browser(options);
      this.process = browser;
      this.ending = browser.ended;
      // The commands wait in the pipe, and are the first thing that Chromium sees to.
      const prepared = this.prepare(browser, this);
      prepared.catch(() => {});
      if (await answers(browser)) {
        void browser.ended.then(() => {
          if (this.process === browser) this.forget();
        });
        this.ruled = browser;
        // Chromium carries out commands in their order, so no page opens before its permissions are decided.
        void this.applyRule(browser);
        await prepared;
        return browser;
      }
      const reason = await browser.ended;
      await sleep(TRY_AGAIN_MS);
      const remedy = remedyFor(browser.complaints);
      if (remedy) throw new Error(remedy);
      if (Date.now() > end)
        throw new Error(
          `${NOT_STARTED} (${reason ? lastLine(browser.complaints) || reason : "It did not answer."})`,
        );
    }
    throw new Error("Chromium was stopped while it started.");
  }

  private forget(): void {
    this.process = undefined;
    this.running = undefined;
  }

  async stop(): Promise<void> {
    const browser = this.process;
    this.stops++;
    this.forget();
    await browser?.close();
  }

  /** For the last moment of the process, when nothing can be waited for. */
  kill(): void {
    this.process?.kill();
  }

  setPermissionRule(rule: (permission: PagePermission) => boolean): void {
    this.rule = rule;
    if (this.process && this.process === this.ruled) void this.applyRule(this.process);
  }

  setResponseHeaders(headers: Record<string, string>): void {
    this.headers = headers;
  }

  private async applyRule(browser: Browser): Promise<void> {
    const decisions = Object.entries(PERMISSIONS).flatMap(([permission, names]) =>
      names.map((name) => ({ name, granted: this.rule(permission as PagePermission) })),
    );
    const loopback = LOOPBACK_PERMISSIONS.map((name) => ({ name, granted: true }));
    const set = ({ name, granted }: { name: string; granted: boolean }) =>
      browser.send("Browser.setPermission", {
        permission: { name },
        setting: granted ? "granted" : "denied",
      });
    await Promise.allSettled([...loopback, ...decisions].map(set));
  }
}

const lastLine = (complaints: string) =>
  complaints
    .trim()
    .split("\n")
    .at(-1)!
    .replace(/^\[[^\]]*\] /, "");

/** Whether Chromium answers. One that stays silent is ended. */
async function answers(browser: Browser): Promise<boolean> {
  const silence = setTimeout(() => browser.kill(), ANSWER_WAIT_MS);
  try {
    await browser.send("Browser.getVersion");
    return true;
  } catch {
    return false;
  } finally {
    clearTimeout(silence);
  }
}
