import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { rawClip } from "#core/library/testing/clips.ts";
import type { AccountGraph } from "#core/online/index.ts";
import { accountRig } from "#core/online/testing/accountRig.ts";
import type { TradeSession } from "#model/trade.ts";
import type { Fault } from "#simulators/service/index.ts";

const ACTIVITY = "POST /v1/me/activity";
const SESSION = {
  direction: "short",
  openedAt: 1000,
  closedAt: 9000,
  entryPrice: 50,
  exitPrice: 48,
  events: [],
} as unknown as TradeSession;

async function record({ activity }: AccountGraph, what: "started" | "exited", id: string): Promise<void> {
  await activity.recordTrade(`trade_${what}`, SESSION, rawClip({ id }));
  await activity.flush();
}

async function setUp() {
  const rig = await accountRig();
  const heard = () =>
    rig.state.activity.map(
      ({ type, clip_id, expected_account_id }) =>
        `${rig.state.accounts.byId(expected_account_id)?.username} ${type} ${clip_id}`,
    );
  const outbox = () => JSON.parse(readFileSync(rig.file("activity-outbox.json"), "utf8"));
  return { rig, layer: await rig.launch(), heard, outbox };
}

test("a trade belongs to whoever was signed in when it started, and waits for them", async () => {
  const { rig, layer, heard, outbox } = await setUp();
  await record(layer, "started", "nobody's");
  await layer.signIn();
  await record(layer, "exited", "nobody's");
  await record(layer, "started", "a");
  await layer.signIn(rig.staff);
  await record(layer, "exited", "a");
  await record(layer, "started", "b");
  expect(heard()).toEqual(["trader trade_started a", "staff trade_started b"]);
  await layer.signIn();
  await layer.activity.flush();
  expect(heard().slice(2)).toEqual(["trader trade_exited a"]);
  expect(outbox()).toEqual({ entries: [], tradeOwners: { b: rig.staff.id } });
  expect(rig.state.activity.map(({ trade }) => trade.exit)).toEqual([null, null, 48]);
});

test.each<[Fault, string[]]>([
  [{ status: 422 }, ["b"]],
  [{ status: 409 }, ["b"]],
  [{ status: 409, fields: [{ field: "expected_account_id", message: "differs" }] }, ["a", "b"]],
  [{ status: 503 }, ["a", "b"]],
  [{ when: "after", drop: true, times: 3 }, ["a", "b"]],
])("after %j for the first event the service has %j", async (fault, clips) => {
  const { rig, layer, heard, outbox } = await setUp();
  await layer.signIn();
  rig.faults.fail(ACTIVITY, fault);
  await record(layer, "started", "a");
  await record(layer, "started", "b");
  expect(heard()).toEqual(clips.map((id) => `trader trade_started ${id}`));
  expect(outbox().entries).toMatchObject(
    clips.includes("a") ? [] : [{ event: { clip_id: "a" }, rejected: true }],
  );
});

test("recording does not wait for the service, and a start recorded twice is one event", async () => {
  const { rig, layer, outbox } = await setUp();
  await layer.signIn();
  rig.faults.hold(ACTIVITY);
  for (const _ of [1, 2]) await layer.activity.recordTrade("trade_started", SESSION, rawClip({ id: "a" }));
  expect(outbox().entries).toHaveLength(1);
});

test("a moved level names the level before and after", async () => {
  const { rig, layer } = await setUp();
  await layer.signIn();
  const [from, to] = [
    { value: -100, unit: "USD" },
    { value: -50, unit: "USD" },
  ] as const;
  const clip = rawClip({ id: "a", stopLoss: to, levels: { source: "manual", stopLossPrice: 51 } });
  await layer.activity.recordLevelChange(SESSION, clip, {
    level: "stop_loss",
    kind: "stop_loss_moved",
    from,
    to,
    atMs: 2000,
  });
  await layer.activity.flush();
  const stop = { price: 51, amount: -50, unit: "USD", source: "manual" };
  expect(rig.state.activity).toMatchObject([
    {
      occurred_at: "1970-01-01T00:00:02.000Z",
      trade: { direction: "short", take_profit: null, stop_loss: stop, exited_at: null },
      change: { kind: "stop_loss_moved", from: { price: null, amount: -100 }, to: stop },
    },
  ]);
});

test("an outbox that cannot be read is kept aside whole", async () => {
  const { rig } = await setUp();
  writeFileSync(rig.file("activity-outbox.json"), '{"entries":[],"tradeOwners":{"a":7}}');
  await rig.launch();
  expect(readdirSync(rig.file("")).filter((name) => name.startsWith("activity"))).toEqual([
    expect.stringContaining(".corrupt-"),
  ]);
});

test("what the service could not take is sent again after 30 s", async () => {
  const { rig, heard } = await setUp();
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const layer = await rig.launch();
  await layer.signIn();
  rig.faults.fail(ACTIVITY, { status: 503 });
  await record(layer, "started", "a");
  expect(heard()).toEqual([]);
  vi.advanceTimersByTime(30_000);
  await expect.poll(heard).toHaveLength(1);
});
