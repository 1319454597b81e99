import { existsSync } from "node:fs";
import { expect, test } from "vitest";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import { rawClip } from "#core/library/testing/clips.ts";
import type { TradeSession } from "#model/trade.ts";
import type { Fault } from "#simulators/service/index.ts";
import { accountRig } from "./testing/accountRig.ts";

const SEEDS = Array.from({ length: 12 }, (_, seed) => seed);
const STEPS = 30;
const TRADE = { direction: "long", openedAt: 1000, events: [] } as unknown as TradeSession;
const CHOICES = { copy_version: 1, media_tracks_enabled: true, auto_upload: true, upload_existing: false };
const ROUTES = [
  "POST /v1/auth/login",
  "POST /v1/auth/refresh",
  "GET /v1/me",
  "PATCH /v1/me/preferences",
  "POST /v1/me/activity",
];
const FAULTS: Fault[] = [
  { drop: true },
  { when: "after", drop: true },
  { wait: 20 },
  { status: 200, body: "<html>" },
  { status: 429, headers: { "retry-after": "30" } },
  { status: 503 },
];

/** Two people share a computer that is started again and again; its service fails, and the time jumps. */
test.each(SEEDS)(
  "nobody gets what is another's, and nobody is signed out unasked (seed %i)",
  async (seed) => {
    const rig = await accountRig();
    const random = seededRandom(seed);
    const pick = <T>(items: T[]) => items[Math.floor(random() * items.length)]!;
    let layer = await rig.launch();
    const consented = new Set<string | null>();
    const traded: string[] = [];

    const acts = [
      () => layer.signIn(pick([rig.trader, rig.staff])),
      async function signOut() {
        await layer.send({ type: "account.logout" });
        expect([layer.session.statusReason, existsSync(rig.file("credentials.bin"))]).toEqual([null, false]);
      },
      async function trade() {
        const { accountId } = layer.session;
        const clip = rawClip({ id: `${traded.length}` });
        await layer.activity.recordTrade("trade_started", TRADE, clip);
        traded.push(`${clip.id} of ${accountId}`);
      },
      async function consent() {
        const answer = await layer.send({ type: "account.cloud.enable", ...CHOICES });
        if (answer.type === "state") consented.add(layer.session.accountId);
      },
      async function withdraw() {
        await layer.send({ type: "account.cloud.disable" });
        expect(layer.state.blockedReason()).not.toBeNull();
      },
      async function restart() {
        const { currentStatus } = layer.session;
        await layer.dispose();
        layer = await rig.launch();
        expect(layer.session.currentStatus).toBe(currentStatus);
      },
      async () => rig.pass(pick([-3600, 60, 3600])),
    ];
    for (let step = 0; step < STEPS; step++) {
      rig.faults.fail(pick(ROUTES), pick(FAULTS));
      await pick<() => Promise<unknown>>(acts)();
      if (layer.state.blockedReason() === null) expect(consented).toContain(layer.session.accountId);
    }

    rig.faults.heal();
    for (const person of [rig.trader, rig.staff]) {
      await layer.signIn(person);
      // The first flush may only join a delivery that the sign-in cut short.
      await layer.activity.flush();
      await layer.activity.flush();
    }
    const heard = rig.state.activity.map((event) => `${event.clip_id} of ${event.expected_account_id}`);
    expect(heard.sort()).toEqual(traded.filter((trade) => !trade.endsWith("null")).sort());
    for (const secret of rig.state.sessions.tokens()) expect(rig.log.join()).not.toContain(secret);
  },
);
