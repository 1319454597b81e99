import { beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import type { AccountCommand } from "#contract/account/commands.ts";
import { DEVELOPER_PAYLOAD_LIMIT_BYTES, type DeveloperLiveStatus } from "#contract/account/staff.ts";
import { AccountApiClient } from "#core/account/index.ts";
import { eventually } from "#core/common/testing/eventually.ts";
import { accountRig } from "#core/online/testing/accountRig.ts";
import type { Fault } from "#simulators/service/index.ts";
import { type DataCommand, developerData } from "./developerData.ts";
import { DeveloperLiveService } from "./liveFeed.ts";

const TICKETS = "POST /v1/developer/live/tickets";
const SUBSCRIBE: AccountCommand = { type: "developer.live.subscribe", streams: ["activity"] };
const FRAME = {
  id: "1",
  stream: "activity",
  kind: "k",
  at: "now",
  account_id: null,
  summary: "s",
  data: {},
} as const;

let service: Awaited<ReturnType<typeof accountRig>>;
beforeEach(async () => {
  service = await accountRig();
});

const sockets = () => service.state.backOffice.live.sockets;

async function signedIn(account = service.staff) {
  const graph = await service.launch();
  await graph.signIn(account);
  return {
    account,
    graph,
    send: graph.send,
    pushed: graph.events,
    log: service.log,
    staffRequests: () => service.faults.requests().filter(({ url }) => url.includes("/developer/")),
    reaches: (status: Partial<DeveloperLiveStatus>, live = graph.staff.live) =>
      eventually(() => expect(live.state()).toMatchObject(status)),
  };
}

describe("commands", () => {
  test.each(["a trader", "staff who signed out"])("of %s are refused before any request", async (who) => {
    const { send, staffRequests } = await signedIn(who === "a trader" ? service.trader : undefined);
    if (who !== "a trader") await send({ type: "account.logout" });
    for (const command of [{ type: "developer.overview" } as const, SUBSCRIBE])
      expect(await send(command)).toMatchObject({
        error: { code: "forbidden", message: "Developer tools are not enabled on this account." },
      });
    expect(staffRequests()).toEqual([]);
  });

  test.each<[AccountCommand, string]>([
    [{ type: "developer.accounts.list" }, "accounts"],
    [
      { type: "developer.accounts.list", filter: { status: ["locked", "active"] } },
      "accounts?status=locked&status=active",
    ],
    [
      { type: "developer.utm.overview", filter: { bucket: "day" }, bucket: "week" },
      "utm/overview?bucket=week",
    ],
    [{ type: "developer.events.list", filter: { limit: 5 }, limit: undefined }, "events?limit=5"],
    [{ type: "developer.errors.get", error_id: "../a?b" }, "errors/..%2Fa%3Fb"],
  ])("%j asks for %s", async (command, path) => {
    const { send, staffRequests } = await signedIn();
    // Only the address is looked at, so any answer will do.
    service.faults.fail("*", { status: 200, body: {}, times: 9 });
    await send(command);
    expect(staffRequests().map(({ url }) => url)).toEqual([`/v1/developer/${path}`]);
  });

  const ofSize = (bytes: number) => ({ t: "a".repeat(bytes - '{"t":""}'.length) });

  test.each<[string, Fault, RegExp | undefined]>([
    ["empty", { status: 204, body: "" }, /cannot read/],
    ["a list", { status: 200, body: [] }, /cannot read/],
    ["exactly at the limit", { status: 200, body: ofSize(DEVELOPER_PAYLOAD_LIMIT_BYTES) }, undefined],
    ["a byte over it", { status: 200, body: ofSize(DEVELOPER_PAYLOAD_LIMIT_BYTES + 1) }, /too large to show/],
  ])("an answer that is %s", async (_, fault, refusal) => {
    const { send } = await signedIn();
    service.faults.fail("GET /v1/developer/overview", fault);
    const result = await send({ type: "developer.overview" });
    if (refusal)
      expect(result).toMatchObject({
        error: { code: "invalid_response", message: expect.stringMatching(refusal) },
      });
    else expect(result.type).toBe("developer-data");
  });

  test.each<[Fault, boolean]>([
    [{ drop: true, when: "after" }, true],
    [{ status: 504, code: "timeout" }, true],
    [{ status: 429 }, false],
  ])("a write that meets %j is sent once; in doubt: %s", async (fault, inDoubt) => {
    const { send, account, staffRequests } = await signedIn();
    service.faults.fail("*", { ...fault, times: 9 });
    const blocks = [{ type: "paragraph" as const, runs: [{ text: "Hi" }] }];
    const document = { subject: "News", essential: false, sections: [{ blocks }] };
    const request = { action: "refund_invoice", invoice_id: "inv", reason: "why" } as const;
    for (const result of [
      await send({
        type: "developer.email.send",
        document,
        recipients: [account.email],
        test_only: false,
        reason: "why",
      }),
      await send({ type: "developer.accounts.action", account_id: account.id, request }),
    ]) {
      expect(result.type === "error" && result.error.message.includes("may have")).toBe(inDoubt);
      if (inDoubt) expect(JSON.stringify(result)).not.toMatch(/not completed|try again|retries/i);
    }
    expect(staffRequests()).toHaveLength(2);
  });

  test("a refund and a mail are not given up as soon as a lock, which may be repeated", async () => {
    const baseUrl = service.state.origins.api;
    const api = new AccountApiClient({ baseUrl, appVersion: "1", installationId: "i", timeoutMs: 100 });
    service.faults.fail("*", { times: 9, wait: 500, status: 200, body: {} });
    const act = (request: object) =>
      developerData(api, { type: "developer.accounts.action", account_id: "a", request } as DataCommand);
    await expect(act({ action: "lock" })).rejects.toMatchObject({ code: "timeout" });
    await act({ action: "refund_invoice" });
    await developerData(api, { type: "developer.email.send" } as DataCommand);
  });

  test.each<[string, () => unknown]>([
    ["nobody listens", () => service.stop()],
    [
      "several addresses do not answer",
      () => {
        const attempts = ["::1", "127.0.0.1"].map((address) => new Error(`connect ETIMEDOUT ${address}`));
        const cause = Object.assign(new AggregateError(attempts), { code: "ETIMEDOUT" });
        const fetch = vi.spyOn(globalThis, "fetch").mockRejectedValue(new TypeError("failed", { cause }));
        onTestFinished(() => fetch.mockRestore());
      },
    ],
  ])("a write while %s is known not to have been sent", async (_, disconnect) => {
    const { send, account } = await signedIn();
    await disconnect();
    // The first request finds that the connection of the sign-in has ended.
    await send({ type: "developer.overview" });
    const request = { action: "lock", reason: "why" } as const;
    expect(await send({ type: "developer.accounts.action", account_id: account.id, request })).toMatchObject({
      error: { code: "network_error", message: "Velmora could not reach its servers." },
    });
    expect(service.log.join()).toMatch(/account_command_failed.*developer\.accounts\.action/);
  });

  test("a write that was refused is known to have failed, though the sign-in could not be renewed for another try", async () => {
    const { send, account, staffRequests } = await signedIn();
    service.state.sessions.expireAccessTokens();
    service.faults.fail("POST /v1/auth/refresh", { drop: true });
    const request = { action: "lock", reason: "why" } as const;
    expect(await send({ type: "developer.accounts.action", account_id: account.id, request })).toMatchObject({
      error: { code: "network_error", message: "Velmora could not reach its servers." },
    });
    expect(staffRequests().map(({ status }) => status)).toEqual([401]);
  });

  test("an account that is no longer staff is told so after a single request", async () => {
    const { send, account } = await signedIn();
    account.developer = false;
    const before = service.faults.requests().length;
    expect(await send({ type: "developer.overview" })).toMatchObject({ error: { code: "forbidden" } });
    expect(service.faults.requests()).toHaveLength(before + 1);
  });
});

describe("the live feed", () => {
  test("passes on valid frames only, keeps its socket for the same streams, and tells nobody its ticket", async () => {
    const { send, pushed, log, reaches, staffRequests } = await signedIn();
    await send({ type: "developer.live.subscribe", streams: ["errors", "activity", "activity"] });
    await reaches({ state: "open" });
    expect(await send({ type: "developer.live.subscribe", streams: ["activity", "errors"] })).toMatchObject({
      state: "open",
    });
    const [socket] = sockets().keys();
    const event = { type: "event", ...FRAME };
    socket!.send(Buffer.from(JSON.stringify(event)));
    for (const text of [
      "{",
      "[]",
      JSON.stringify({ ...event, stream: "other" }),
      JSON.stringify({ ...event, extra: 1 }),
    ])
      socket!.send(text);
    socket!.send(JSON.stringify({ type: "error", code: "hiccup" }));
    await reaches({ state: "open", detail: "The live feed reported a problem." });

    expect(pushed.filter(({ type }) => type === "developer-live")).toEqual([
      { type: "developer-live", payload: event },
    ]);
    const [ticket, opening, ...others] = staffRequests();
    expect([ticket!.body, others]).toEqual([{ streams: ["activity", "errors"] }, []]);
    expect(JSON.stringify([pushed, log])).not.toContain(opening!.url.split("/").at(-1));
  });

  test("leaving the feed and entering it again at once ends the old socket and keeps the new one", async () => {
    const { send, reaches } = await signedIn();
    await send(SUBSCRIBE);
    await reaches({ state: "open" });
    const closed = new Promise((done) =>
      [...sockets().keys()][0]!.on("close", (code, reason) => done(`${code} ${reason}`)),
    );
    await Promise.all([
      send({ type: "developer.live.unsubscribe" }),
      send({ type: "developer.live.subscribe", streams: ["audit"] }),
    ]);
    expect(await closed).toBe("1000 client_closed");
    await reaches({ state: "open" });
    expect([...sockets().values()]).toEqual([["audit"]]);
  });

  test("carries what a desktop reports to the service, as it happens", async () => {
    const { send, reaches, graph, account, pushed } = await signedIn();
    await send(SUBSCRIBE);
    await reaches({ state: "open" });
    const event = {
      ...({
        event_id: "e1",
        type: "trade_started",
        clip_id: "c1",
        trade: { ticker: "NQ", direction: "short" },
      } as const),
      expected_account_id: account.id,
      occurred_at: service.state.clock.iso(),
      app_version: "1",
      platform: "linux",
    };
    await graph.api.call((client) => client.recordActivity(event));
    await eventually(() =>
      expect(pushed.at(-1)?.payload).toMatchObject({ summary: "staff@example.com opened a short NQ trade" }),
    );
  });

  test("a ticket that comes after the feed was left opens no socket", async () => {
    const { send, reaches, staffRequests } = await signedIn();
    const ticket = service.faults.hold(TICKETS);
    await send(SUBSCRIBE);
    await ticket.reached;
    await send({ type: "developer.live.unsubscribe" });
    ticket.release();
    await send({ type: "developer.live.subscribe", streams: ["audit"] });
    await reaches({ state: "open" });
    expect(staffRequests().filter(({ route }) => route !== TICKETS)).toHaveLength(1);
  });

  test("retries wait 1 s, doubling to 30 s, and 1 s again once a socket was open", async () => {
    const { graph, log, reaches } = await signedIn();
    const delays: number[] = [];
    const live = new DeveloperLiveService(graph.api, graph.logger, (retry, delayMs) => {
      delays.push(delayMs / 1000);
      const timer = setTimeout(retry);
      return () => clearTimeout(timer);
    });
    const details = new Set<string | null>();
    live.on("state", ({ detail }) => details.add(detail));
    service.faults.fail(TICKETS, { status: 200, body: { url: "secret ticket" } });
    service.faults.fail(TICKETS, { status: 500, times: 6 });
    live.subscribe(["activity"]);
    await reaches({ state: "open" }, live);
    [...sockets().keys()][0]!.close(1013, "slow_consumer");
    await eventually(() => expect(delays).toEqual([1, 2, 4, 8, 16, 30, 30, 1]));
    live.dispose();
    expect([...details]).toEqual([
      null,
      "The live feed could not be opened. Retrying.",
      "The live feed could not be reached. Retrying.",
      "The live feed outran this window and dropped the connection. Reconnecting.",
    ]);
    expect(log.join()).not.toContain("secret");
  });

  test("a refusal is final until someone asks again", async () => {
    const { send, reaches, log } = await signedIn();
    service.faults.fail(TICKETS, { status: 403, code: "forbidden" });
    await send(SUBSCRIBE);
    await reaches({ state: "error", detail: "This account is not allowed to read the live feed." });
    service.faults.fail("GET /v1/developer/live/:id", {
      wait: async () => service.state.clock.advance(61_000),
    });
    await send(SUBSCRIBE);
    await reaches({
      state: "error",
      detail: "The live feed pass expired before the connection opened. Subscribe again.",
    });
    await send(SUBSCRIBE);
    await reaches({ state: "open" });
    expect(log.join()).not.toContain("retry_scheduled");
  });

  test.each([
    ["signs out", "You were signed out, so the live feed stopped."],
    ["is locked", "You were signed out, so the live feed stopped."],
    ["is no longer staff", "Developer tools were turned off for this account, so the live feed stopped."],
  ])("stops when the account %s", async (how, detail) => {
    const { send, graph, account, reaches } = await signedIn();
    await send(SUBSCRIBE);
    await reaches({ state: "open" });
    account.developer = how !== "is no longer staff";
    if (how === "is locked") service.state.sessions.revokeAll(account);
    await (how === "signs out" ? send({ type: "account.logout" }) : graph.state.refresh());
    expect(graph.staff.live.state()).toEqual({ state: "closed", detail });
    await eventually(() => expect(sockets().size).toBe(0));
  });
});
