import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, onTestFinished, test } from "vitest";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { enterWorkspace } from "../driver/editor.ts";
import { type DrivenApplication, startApplication } from "../driver/index.ts";
import { simulatedChart } from "../driver/simulatedChart.ts";

const running: DrivenApplication[] = [];
async function start(home?: string): Promise<DrivenApplication> {
  const application = await startApplication({ home });
  running.push(application);
  return application;
}

afterEach(async () => {
  for (const application of running.splice(0).reverse()) await application.quit();
});

test("a second start hands over to the first and ends", async () => {
  const first = await start();
  const window = await first.window("Velmora");
  const second = await startApplication({ home: first.home, environment: { VELMORA_APP_ENV: "production" } });
  expect(await second.ended).toBe(0);
  expect(second.output).toBe("Velmora is already running.\n");
  // The first tells that it runs for another environment: what the second handed over has arrived.
  const told = await first.window("Velmora is already running");
  await told.click({ role: "button", name: "OK" });
  expect(await window.evaluate("document.title")).toBe("Velmora");
});

test("closing the main window ends the application, though its panels wait hidden", async () => {
  const application = await start();
  const window = await application.window("Velmora");
  await application.window("Velmora Status");
  await window.close();
  expect(await application.ended).toBe(0);
});

test("a capture helper that is slow to start holds up no window, and is told of once it is there", async () => {
  const home = mkdtempSync(join(tmpdir(), "velmora-test-"));
  onTestFinished(() => removeFolder(home));
  const { VELMORA_CAPTURE_HELPER: helper, ...environment } = simulatedChart(home, "darwin", {});
  const [slowHelper, go] = [join(home, "slow.mjs"), join(home, "go")];
  writeFileSync(
    slowHelper,
    `import { existsSync } from "node:fs";
    const look = () => (existsSync(${JSON.stringify(go)}) ? import(${JSON.stringify(helper)}) : setTimeout(look, 50));
    look();`,
  );
  const application = await startApplication({
    home,
    environment: { ...environment, VELMORA_CAPTURE_HELPER: slowHelper },
  });
  running.push(application);
  const window = await enterWorkspace(application);
  await window.waitForText("macOS engine starting");
  const screen = window.evaluate(`new Promise((resolve) => velmora.onEvent(({ type, payload }) =>
    type === "permissions" && resolve(payload.screen)))`);
  await window.click({ role: "button", name: "Start session" });
  writeFileSync(go, "");
  expect(await screen).toBe("granted");
  await window.waitForText("Futures — TradingView");
});

test("when Chromium dies, the application says so and ends in order", async () => {
  const application = await start();
  await application.window("Velmora");
  const children = readFileSync(`/proc/${application.pid}/task/${application.pid}/children`, "utf8");
  const chromium = children
    .trim()
    .split(" ")
    .find((pid) => readFileSync(`/proc/${pid}/cmdline`, "utf8").includes("--remote-debugging-pipe"));
  process.kill(Number(chromium), "SIGKILL");
  await application.ended;
  expect(application.output).toContain("ended unexpectedly. Velmora saves its work and ends");
  expect(application.output).not.toMatch(/^\s+at .+:\d+:\d+/m);
});

test("without Chromium the application says what is missing", async () => {
  const application = await startApplication({ environment: { VELMORA_CHROMIUM: "/nowhere/chromium" } });
  running.push(application);
  expect(await application.ended).toBe(1);
  expect(application.output.trim()).toBe(
    "Velmora needs Chromium to show its windows, and none was found. Install the package chromium and start Velmora again.",
  );
});

test("when Chromium finds no sandbox, the application says which package brings one", async () => {
  const home = mkdtempSync(join(tmpdir(), "velmora-test-"));
  const program = join(home, "chromium");
  const complaint =
    "[7:7:1226/063059.9:ERROR:zygote_host.cc:130] No usable sandbox! If this is a Debian system,";
  writeFileSync(program, `#!/bin/sh\necho "${complaint}" >&2\nexit 1\n`, { mode: 0o700 });
  const application = await startApplication({ home, environment: { VELMORA_CHROMIUM: program } });
  expect(await application.ended).toBe(1);
  expect(application.output).toContain("install the package chromium-sandbox and start Velmora again.");
  rmSync(home, { recursive: true });
});

test("when no display answers, the application says which, and how to start without one", async () => {
  const application = await startApplication({ display: ":7777" });
  expect(await application.ended).toBe(1);
  expect(application.output).toMatch(
    /^Velmora cannot open its window: no display answers at DISPLAY=:7777\./m,
  );
  expect(application.output).toContain('put "env -u DISPLAY" before the command.');
});

test("when the user's folder cannot be used, the application says so", async () => {
  const application = await startApplication({ home: "/dev/null/home" });
  expect(await application.ended).toBe(1);
  expect(application.output).toMatch(/^Velmora cannot start\n.*\/dev\/null\/home.*\n$/);
});
