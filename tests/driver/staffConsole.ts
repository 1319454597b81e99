import { type Service, startService } from "#simulators/service/index.ts";
import { signIn } from "./bridge.ts";
import { skipGuides } from "./guides.ts";
import { startApplication } from "./index.ts";

export type OpenConsole = Awaited<ReturnType<typeof openConsole>>;

const NOTHING_LOADS =
  "!document.querySelector('.console :is([aria-busy=true], .vl-spinner, [type=submit]:disabled)')";
const NOTE_VIOLATIONS = `window.violations = [];
  addEventListener("securitypolicyviolation", (event) => violations.push(event.violatedDirective + " " + event.blockedURI))`;

/**
 * The real application beside the simulated service, signed in as staff, on the console's first tab. A service that is
 * given has several consoles, and is stopped by whoever started it.
 */
export async function openConsole(running?: Service) {
  const service = running ?? (await startService());
  const application = await startApplication({ environment: service.environment });
  const page = await application.window("Velmora");
  await page.waitFor("the bridge", "'velmora' in window");
  await page.evaluate(NOTE_VIOLATIONS);
  await skipGuides(page, service.staff, service.trader);
  await signIn(page, service.staff);
  await page.click({ role: "button", name: "Overview", nth: 1 });
  const { live } = service.state.backOffice;
  let published = 0;

  async function press(name: string | RegExp, role = "button", nth = 0) {
    await page.click({ role, name, nth });
    await page.waitFor("the tab's reads", NOTHING_LOADS);
  }
  async function fill(name: string | RegExp, text: string) {
    await page.click({ role: "textbox", name });
    await page.press("Control+A");
    await (text ? page.insert(text) : page.press("Delete"));
  }

  return {
    service,
    application,
    page,
    /** Presses a button, or whatever has the role, and waits for all that this reads. */
    press,
    /** Replaces what a text box holds, in one stroke. */
    fill,
    async openAccount(email: string) {
      await press("Overview", "tab");
      await press("Accounts", "tab");
      await press("Reset");
      await fill("Search", email);
      await press("Apply");
      await press(email);
    },
    /** The rules of the content policy that the page has broken. */
    violations: () => page.evaluate<string[]>("violations"),
    /** The service sends so many numbered frames of activity. */
    publish(count: number) {
      for (const last = published + count; published < last; ) {
        const [id, at] = [String(++published), service.state.clock.iso()];
        const summary = `ada@example.com closed trade number ${id}.`;
        live.publish({
          id,
          stream: "activity",
          kind: "trade_exited",
          at,
          account_id: null,
          summary,
          data: {},
        });
      }
    },
    async close() {
      await application.quit();
      if (!running) await service.stop();
    },
  };
}
