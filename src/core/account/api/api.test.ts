import { randomUUID } from "node:crypto";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type Fault, type Service, startService } from "#simulators/service/index.ts";
import type { DesktopApiError } from "../errors/desktopApiError.ts";
import { verdictOf } from "../errors/verdict.ts";
import { AccountApiClient } from "./accountApi.ts";
import { buildQuery, developerQuery } from "./addresses.ts";
import type { ApiClient } from "./apiClient.ts";
import { parseRetryAfter } from "./apiError.ts";

const ME = "GET /v1/me";
const ACTIVITY = "POST /v1/me/activity";
const id = randomUUID();
let service: Service;
let api: AccountApiClient;
let before: number;

const sent = () => service.faults.requests().slice(before);
const failureOf = (operation: (api: ApiClient) => Promise<unknown>) =>
  api.call(operation).then(
    () => expect.unreachable(),
    (error: DesktopApiError) => error,
  );

beforeAll(async () => {
  service = await startService();
  const { sessions, origins } = service.state;
  const tokens = sessions.open(service.trader, { id, label: "Desk", platform: "linux", app_version: "1" });
  const retry = { baseDelayMs: 1 };
  api = new AccountApiClient({ baseUrl: origins.api, appVersion: "1", installationId: id, retry });
  api.bindTokens({
    signInCount: 0,
    getAccessToken: async () => tokens.access_token,
    refreshAccessToken: async () => true,
    endRevoked: async () => {},
  });
});
beforeEach(() => {
  service.faults.heal();
  before = service.faults.requests().length;
});
afterAll(() => service.stop());

test.each<[string, Fault, string, number]>([
  ["no JSON", { status: 200, body: "Welcome" }, "invalid_response", 1],
  ["a gateway's word that nothing is there", { status: 404, body: "No such backend" }, "not_found", 1],
  ["empty", { status: 200, body: "" }, "invalid_response", 1],
  ["of another shape", { status: 200, body: { account: 7 } }, "invalid_response", 1],
  ["endless", { endless: true }, "network_error", 3],
  ["a redirect", { status: 302, headers: { location: "/v1/elsewhere" } }, "network_error", 3],
  ["cut off", { drop: true }, "network_error", 3],
  ["a gateway's page", { status: 502, body: "<html>" }, "internal", 1],
  ["an unknown code", { status: 404, code: "novel" }, "not_found", 1],
  ["unavailable", { status: 503, code: "service_unavailable" }, "service_unavailable", 1],
  ["401 again after a renewal", { status: 401 }, "unauthenticated", 2],
  ["401 of a revoked session", { status: 401, code: "token_invalid" }, "token_invalid", 1],
  [
    "too old",
    { status: 403, body: { error: { message: "client_upgrade_required: 2" } } },
    "client_upgrade_required",
    1,
  ],
])("an answer that is %s", async (_, fault, code, sends) => {
  service.faults.fail(ME, { ...fault, times: Infinity });
  expect((await failureOf((client) => client.getMe())).code).toBe(code);
  expect(sent().map(({ route }) => route)).toEqual(Array(sends).fill(ME));
});

test.each([
  [{ timeoutMs: 30 }, "Request timed out after 30ms"],
  [{ totalTimeoutMs: 30 }, "Request exceeded its 30ms total deadline"],
])("a late answer ends at the deadline %o", async (options, message) => {
  service.faults.fail("*", { wait: 60_000, times: Infinity });
  expect(await failureOf((client) => client.getClip("a", options))).toMatchObject({
    code: "timeout",
    verdict: "away",
    cause: { message },
  });
});

test("an abort ends a request at once and is not retried", async () => {
  const { reached } = service.faults.hold("*");
  const controller = new AbortController();
  const failure = failureOf((client) => client.getClip("a", { signal: controller.signal }));
  await reached;
  controller.abort();
  expect(await failure).toMatchObject({ code: "aborted" });
  expect(sent()).toHaveLength(1);
});

test("a keyed request whose answer is lost is repeated under its key and counts once", async () => {
  service.faults.fail(ACTIVITY, { when: "after", drop: true, times: 2 });
  const event = {
    event_id: "e",
    type: "trade_started" as const,
    clip_id: "c",
    trade: {},
    expected_account_id: service.trader.id,
    occurred_at: new Date().toISOString(),
    app_version: "1",
    platform: "linux",
  };
  await api.call((client) => client.recordActivity(event));
  expect(sent()).toHaveLength(3);
  expect(new Set(sent().map(({ headers }) => headers["idempotency-key"])).size).toBe(1);
  expect(service.state.activity).toEqual([event]);
  expect(api.lastRequestId).toMatch(/^req_/);
});

test.each<[string, (client: ApiClient) => Promise<unknown>]>([
  ["a change of a clip", (client) => client.updateClip("a", { symbol: "ES" }, { idempotencyKey: "k" })],
  [
    "a job's submit",
    (client) => client.cloudRenderRequest("POST", "/v1/cloud-renders/j/submit", {}, { idempotencyKey: "k" }),
  ],
  ["a broadcast", (client) => client.developerSendBroadcast({})],
])("%s goes out once and without a key", async (_, operation) => {
  service.faults.fail("*", { drop: true });
  expect((await failureOf(operation)).code).toBe("network_error");
  expect(sent().map(({ headers }) => headers["idempotency-key"])).toEqual([undefined]);
});

test("an identifier never leaves its segment", async () => {
  for (const clipId of [".", "..", ""])
    expect((await failureOf((client) => client.unpostClip(clipId))).code).toBe("invalid_request");
  for (const path of ["/v1/cloud-renders/../me", "/v1/cloud-renders?a", "/v1/me"])
    await failureOf((client) => client.cloudRenderRequest("GET", path));
  await failureOf((client) => client.getClip("a/b?c"));
  expect(sent().map(({ url }) => url)).toEqual(["/v1/clips/a%2Fb%3Fc"]);
});

test("the customer reads our sentence and the complaints about fields, never the service's message", async () => {
  const fields = [
    { field: "symbol", message: "must be 1 to 32 characters" },
    { field: "bio", message: "Bio too long?" },
    { field: "x", message: " " },
  ];
  service.faults.fail(ME, { status: 400, fields });
  expect((await failureOf((client) => client.getMe())).toAccountError()).toMatchObject({
    message:
      "Velmora sent a request the service did not accept. symbol must be 1 to 32 characters. Bio too long?",
    request_id: api.lastRequestId,
  });
});

test.each([
  [0, "network_error", "away"],
  [0, "timeout", "away"],
  [0, "internal", "again"],
  [0, "aborted", "trader"],
  [0, "not_signed_in", "trader"],
  [200, "invalid_response", "trader"],
  [400, "internal", "trader"],
  [404, "not_found", "never"],
  [408, "internal", "away"],
  [409, "conflict", "again"],
  [409, "profile_handle_required", "trader"],
  [422, "rate_limited", "trader"],
  [429, "rate_limited", "away"],
  [500, "upload_invalid", "away"],
  [503, "forbidden", "away"],
] as const)("status %i with %s: %s", (status, code, verdict) => {
  expect(verdictOf(code, status)).toBe(verdict);
});

test.each([404, 410])(
  "a clip counts as gone only when the service itself says so, and not a gateway (%i)",
  async (status) => {
    const verdicts = [];
    for (const fault of [
      { code: "not_found" },
      { code: "novel" },
      { body: "No such backend" },
      { body: {} },
    ]) {
      service.faults.fail(ME, { ...fault, status });
      verdicts.push((await failureOf((client) => client.getMe())).toAccountError().verdict);
    }
    expect(verdicts).toEqual(["never", "never", "again", "again"]);
  },
);

test("after a renewed sign-in a request has what is left of its three tries, and at least one", async () => {
  for (const fault of [{ drop: true }, { drop: true }, { status: 401 }, { drop: true }])
    service.faults.fail(ME, fault);
  expect([(await failureOf((client) => client.getMe())).code, sent().length]).toEqual(["network_error", 4]);
});

test("queries", () => {
  expect(buildQuery({ limit: 100, cursor: null, none: [], q: "", list: ["a b", 2] })).toBe(
    "?limit=100&q=&list=a+b%2C2",
  );
  expect(developerQuery({ kind: ["a", "", "b"], search: "", developer: false })).toBe(
    "?kind=a&kind=b&developer=false",
  );
  expect(developerQuery({ search: "" })).toBe("");
});

test.each([
  ["1.5", 1.5],
  ["-3", 0],
  ["Thu, 01 Jan 2015 00:00:00 GMT", 0],
  ["soon", null],
])("retry-after %s", (text, seconds) => {
  expect(parseRetryAfter(text)).toBe(seconds);
});

test("a bar that lacks a figure costs no other bar, and each keeps what else it tells", async () => {
  const bars = [
    { t: 1000, o: null, c: 2 },
    { t: 2000, o: 2, h: 3, l: 1, c: 3, v: 7, vw: 2.5 },
  ];
  const body = { symbol: "ES", ticker: "ESH6", timespan: "second", kind: "futures", bars, adjusted: true };
  service.faults.fail("GET /v1/market/bars", { status: 200, body });
  const query = { symbol: "ES", from: "", to: "", timespan: "second" } as const;
  expect(await api.call((client) => client.getMarketBars(query))).toEqual({
    ...body,
    bars: [{ t: 1000, o: Number.NaN, h: Number.NaN, l: Number.NaN, c: 2 }, bars[1]],
  });
});
