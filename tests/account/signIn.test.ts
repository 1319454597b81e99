import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect } from "vitest";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import type { ScenarioStep } from "#simulators/capture-helper/scenario.ts";
import { startService } from "#simulators/service/index.ts";
import { ask, sectionAfter, signIn } from "../driver/bridge.ts";
import { launchBrowser } from "../driver/browser.ts";
import { skipGuides } from "../driver/guides.ts";
import { waitUntil } from "../driver/index.ts";
import { OnlineComputer } from "../driver/onlineComputer.ts";
import { lockedSecretStore, NO_SECRET_STORE, testWithKeychain } from "../driver/secretStore.ts";
import { CHART, simulatedChart } from "../driver/simulatedChart.ts";

const POLL = "POST /v1/auth/device/token";
const OFFLINE = { drop: true, times: Infinity };

/** Whatever a test does, no secret may be left anywhere afterwards. */
const testOn = testWithKeychain.extend<{ computer: OnlineComputer }>({
  computer: async ({ keychain }, use) => {
    const computer = new OnlineComputer(await startService(), keychain);
    await use(computer);
    await computer.close().finally(computer.service.stop);
    // A browser that is just ending may still take files away.
    const leaked = await waitUntil("the files to be read", () => computer.leakedSecrets());
    await removeFolder(computer.home);
    expect(leaked).toEqual([]);
  },
}).concurrent;

testOn(
  "a sign-in is renewed once for several requests, outlasts a restart without the service, and is put aside when damaged",
  async ({ computer, keychain }) => {
    const { faults, state, trader } = computer.service;
    await computer.open();
    expect(await computer.signIn({ ...trader, password: "not the password" })).toMatchObject({
      error: { message: "Email or password is incorrect." },
    });
    await skipGuides(computer.page, trader);
    // Typed, so that the window's own memory of forms is searched too.
    await computer.page.fill({ role: "textbox", name: "Email" }, trader.email);
    await computer.page.fill({ role: "textbox", name: "Password" }, trader.password);
    await computer.page.press("Enter");
    await computer.page.waitForText("Trader");
    await waitUntil("the page's own requests", () =>
      faults.requests("GET /v1/me/profile").some(({ status }) => status),
    );

    state.sessions.expireAccessTokens();
    const renewal = faults.hold("POST /v1/auth/refresh");
    const searches = ["ES", "NQ", "CL"].map((q) =>
      computer.send({ type: "tickers.search", asset_class: "future", q }),
    );
    const refused = () => faults.requests("GET /v1/tickers/search").filter(({ status }) => status === 401);
    await waitUntil("three refusals", () => refused().length === 3);
    await sectionAfter(computer.page);
    renewal.release();
    expect(await Promise.all(searches)).toMatchObject(Array(3).fill({ type: "tickers" }));
    expect(faults.requests("POST /v1/auth/refresh")).toHaveLength(1);

    await computer.close();
    faults.fail("*", OFFLINE);
    await computer.open();
    expect((await ask(computer.page, "bootstrap")).account).toMatchObject({
      account: { status: "active", safe_profile: { email: trader.email } },
    });
    await computer.page.waitForText(trader.first_name!);
    await computer.page.waitForText("Velmora could not reach its servers.");
    faults.heal();
    expect(await computer.send({ type: "account.profile.get" })).toMatchObject({
      profile: { handle: "trader" },
    });
    // The account is asked for again after half a minute.
    const isCalm = () => computer.page.evaluate('!document.querySelector(".account-banners")');
    await waitUntil("the banner to go", isCalm, 60_000);

    // A secret store that keeps its answer back holds up neither the window nor, once it answers, the sign-in.
    await computer.close();
    const lock = lockedSecretStore(computer.home, keychain);
    await computer.open(lock.environment);
    await computer.page.waitForText("The account service is still starting.");
    lock.open();
    await computer.page.waitForText(trader.first_name!);

    await computer.close();
    const credentials = join(computer.home, "user-data/account/credentials.bin");
    writeFileSync(credentials, readFileSync(credentials).subarray(0, -1));
    await computer.open();
    expect((await sectionAfter(computer.page)).account).toMatchObject({
      status: "signed_out",
      reason: "The stored sign-in could not be read, so this computer was signed out.",
    });
    expect(computer.accountFiles().filter((name) => name.startsWith("credentials"))).toEqual([
      expect.stringMatching(/^credentials\.bin\.corrupt-/),
    ]);
  },
);

testOn(
  "a code is approved on the web site, which is asked once per interval; without a keychain the sign-in ends with the application",
  async ({ computer, onTestFinished }) => {
    const { faults, state, trader } = computer.service;
    state.deviceCodes.intervalSeconds = 1;
    const browser = await launchBrowser();
    onTestFinished(() => browser.close());
    const site = await browser.newPage();
    await computer.open(NO_SECRET_STORE);

    await skipGuides(computer.page, trader);

    const startedAt = Date.now();
    const started = await computer.send({ type: "account.sign-in.start" });
    const poll = () => computer.send({ type: "account.sign-in.poll" });
    await waitUntil(
      "two questions to the service",
      async () => (await poll()) && faults.requests(POLL).length >= 2,
    );
    await site.goto(await waitUntil("the browser", () => computer.browser.opened()[0]));
    expect(started).toMatchObject({ prompt: { user_code: await site.getByLabel("Code").inputValue() } });
    await site.getByLabel("Email").fill(trader.email);
    await site.getByLabel("Password").fill(trader.password);
    await site.getByRole("button", { name: "Approve" }).click();
    await waitUntil("the approval", async () => (await poll()) && state.sessions.all.length > 0);
    expect(faults.requests(POLL).length).toBeLessThanOrEqual((Date.now() - startedAt) / 1000);
    await computer.page.waitForText(trader.first_name!);
    expect((await sectionAfter(computer.page)).session.persistence).toBe("session_only");
    expect(computer.accountFiles()).not.toContain("credentials.bin");

    await computer.close();
    await computer.open(NO_SECRET_STORE);
    expect((await sectionAfter(computer.page)).account.status).toBe("signed_out");
  },
);

testOn(
  "a trade made offline reaches its own account after a kill, in order and once; Auto Edit plans with the service's bars",
  async ({ computer }) => {
    const { faults, state, trader, staff } = computer.service;
    const steps: ScenarioStep[] = [
      { at: 2, do: "trade", quantity: 2, takeProfit: 900, stopLoss: -400 },
      // Again and again, for a busy machine may miss a move.
      ...Array.from({ length: 12 }, (_, n) => ({
        at: 6 + 5 * n,
        do: "levels" as const,
        stopLoss: -380 + 20 * n,
      })),
    ];
    const outbox = () => readFileSync(join(computer.home, "user-data/account/activity-outbox.json"), "utf8");
    await computer.open(simulatedChart(computer.home, "darwin", { steps, legibility: 1 }));
    await signIn(computer.page, trader);
    // The service takes the first event, but its answers are lost.
    faults.fail("POST /v1/me/activity", { ...OFFLINE, when: "after" });
    await ask(computer.page, "updateSettings", { postRollSeconds: 1, exportSettings: { quality: "fast" } });
    await ask(computer.page, "startCapture", { source: CHART });
    await waitUntil("the moved stop", () => outbox().includes("stop_loss_moved"), 60_000);
    await ask(computer.page, "stopCapture");
    await waitUntil("the export", () => outbox().includes("exported_clip"), 90_000);
    await computer.send({ type: "account.logout" });
    await computer.close("kill");
    const waiting = JSON.parse(outbox()).entries.map(({ event }: { event: object }) => event);

    faults.heal();
    await computer.open();
    await computer.signIn(staff);
    await computer.send({ type: "account.logout" });
    expect(state.activity).toEqual(waiting.slice(0, 1));
    expect(state.sessions.all.map(({ revoked }) => revoked)).toEqual([true, true]);
    await computer.signIn(trader);
    await waitUntil("an empty outbox", () => outbox().includes('"entries":[]'));
    expect(state.activity).toEqual(waiting);
    const [clip] = (await ask(computer.page, "bootstrap")).clips;
    const own = { clip_id: clip!.id, expected_account_id: trader.id };
    const types = ["trade_started", "level_changed", "trade_exited", "exported_clip"];
    const [started, moved, exited, exported] = types.map((wanted) =>
      state.activity.findLast(({ type }) => type === wanted),
    );
    expect(started).toMatchObject({
      ...own,
      trade: { ticker: "NQ1!", direction: "long", quantity: 2, exited_at: null },
    });
    expect(moved).toMatchObject({ ...own, change: { kind: "stop_loss_moved" } });
    expect(exited).toMatchObject({ ...own, trade: { exited_at: clip!.closedAt } });
    expect(exported).toMatchObject({
      ...own,
      export: { trigger: "automatic", file_bytes: clip!.lastExport?.fileBytes },
    });

    const options = {
      targetSeconds: 10,
      slowNearLevels: true,
      keepEventsRealTime: true,
      maxSpeed: 16,
    } as const;
    const plannedFrom = async () => (await ask(computer.page, "autoEdit", clip!.id, options)).dataSource;
    faults.fail("GET /v1/market/bars", { status: 503, code: "market_data_unavailable" });
    expect(await plannedFrom()).toBe("P&L readings from the recording");
    expect(await plannedFrom()).toBe("Market data · NQ 1-second bars");
  },
);

testOn("without a folder for the account everything local still answers", async ({ computer }) => {
  mkdirSync(join(computer.home, "user-data"));
  writeFileSync(join(computer.home, "user-data/account"), "in the way");
  await computer.open();
  expect(await ask(computer.page, "bootstrap")).toMatchObject({
    clips: [],
    account: { status: "unavailable" },
  });
  expect(await computer.signIn(computer.service.trader)).toMatchObject({
    error: { message: "The account service did not start on this launch." },
  });

  await skipGuides(computer.page);
  for (const _ of ["once", "again"]) {
    await computer.page.click({ role: "button", name: "Try again" });
    await computer.page.waitForText("Account service unavailable");
  }
  // Neither press makes it look like an ordinary sign-out.
  expect(await computer.page.has({ role: "textbox", name: "Email" })).toBe(false);
});
