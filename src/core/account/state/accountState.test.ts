import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import { rawClip } from "#core/library/testing/clips.ts";
import { accountRig } from "#core/online/testing/accountRig.ts";
import { NO_CLOUD_CLIPS } from "./views.ts";

const ME = "GET /v1/me";
const CHOICES = { copy_version: 1, media_tracks_enabled: true, auto_upload: true };

async function consented() {
  const rig = await accountRig();
  const layer = await rig.launch();
  await layer.signIn();
  expect(layer.state.blockedReason()).toBe("consent_required");
  await layer.state.enableCloudSync(CHOICES);
  expect(layer.state.autoUploadEnabled()).toBe(true);
  return { rig, ...layer };
}

const writeEarlierFile = ({ file }: Awaited<ReturnType<typeof accountRig>>, facts: object) =>
  writeFileSync(
    file("account-state.json"),
    JSON.stringify({ version: 1, safe_profile: null, fetched_at: null, ...facts }),
  );

test("one person's consent never opens the gate for the next, not for a moment", async () => {
  const { rig, state, send, signIn, events } = await consented();
  rig.staff.cloud_sync_enabled = true;
  await send({ type: "account.logout" });
  expect([state.blockedReason(), state.mediaTracksConsented()]).toEqual(["not_signed_in", false]);
  events.length = 0;
  await signIn(rig.staff);
  const told = events.flatMap((event) => (event.type === "account-state" ? event.payload : []));
  expect(
    told.map(({ account, cloud }) => [account.safe_profile?.id, cloud.consent, cloud.blocked_reason]),
  ).toEqual([
    [undefined, null, "consent_required"],
    [rig.staff.id, null, "consent_required"],
  ]);
  expect([state.mediaTracksConsented(), (await rig.launch()).state.blockedReason()]).toEqual([
    false,
    "consent_required",
  ]);
});

test("whoever signs in again has their consent back, until the service switches sync off", async () => {
  const { rig, state, send, signIn } = await consented();
  await send({ type: "account.logout" });
  await signIn(rig.staff);
  await send({ type: "account.logout" });
  await signIn();
  expect(state.blockedReason()).toBeNull();
  rig.trader.cloud_sync_enabled = false;
  expect((await rig.launch()).state.blockedReason()).toBe("sync_off");
});

test("a withdrawn consent does not come back from the file", async () => {
  const { rig, state, send, dispose } = await consented();
  const older = readFileSync(rig.file("account-state.json"));
  await send({ type: "account.cloud.preferences", media_tracks_enabled: false });
  writeFileSync(rig.file("account-state.json"), older);
  await send({ type: "account.get-state" });
  const left = { media_tracks_enabled: false, auto_upload: true };
  expect(state.section().cloud.consent).toMatchObject(left);
  await dispose();
  expect((await rig.launch()).state.section().cloud.consent).toMatchObject(left);
  await send({ type: "account.cloud.disable" });
  expect([rig.trader.cloud_sync_enabled, (await rig.launch()).state.section().cloud.consent]).toEqual([
    false,
    null,
  ]);
  expect(await send({ type: "account.cloud.preferences", auto_upload: true })).toMatchObject({
    type: "error",
  });
});

test.each(["a backup", "another computer"])(
  "settings from %s upload nothing by themselves, and ask again for the consent to that",
  async (source) => {
    const { rig, dispose, send, cloud } = await consented();
    await cloud.journal.update("a", { state: "paused" });
    const older = readFileSync(rig.file("account-state.json"), "utf8");
    await send({ type: "account.cloud.preferences", media_tracks_enabled: false });
    await dispose();
    const isFromBackup = source === "a backup";
    writeFileSync(
      rig.file("account-state.json"),
      isFromBackup ? older : older.replace(/"computer": "[^"]+"/, '"computer": "the old one"'),
    );
    const journal = rig.file("cloud-sync-journal.json");
    writeFileSync(journal, readFileSync(journal, "utf8").replace('"paused"', '"queued"'));
    for (const start of [{ isFromBackup }, {}]) {
      const { state, cloud } = await rig.launch(undefined, undefined, true, start);
      expect(state.section().cloud).toMatchObject({ sync_enabled: false, consent: null, asks_anew: true });
      expect(cloud.journal.summary().paused).toBe(1);
      expect(cloud.journal.summary(() => false).paused).toBe(0);
    }
  },
);

test.each([
  ["had sync on goes on", "consent", true, { sync_enabled: true, asks_anew: false }],
  ["had seen it end elsewhere is asked anew", "consent", false, { sync_enabled: false, asks_anew: true }],
  ["had it off stays off", "off", true, { sync_enabled: false, asks_anew: false }],
])("whoever %s with a file that has one consent", async (_, said, server_sync_enabled, cloud) => {
  const { rig, dispose } = await consented();
  await dispose();
  const { id } = rig.trader;
  const consent = { ...CHOICES, consented_at: "2026-03-02T14:30:00.000Z" };
  writeEarlierFile(rig, {
    account_id: id,
    cloud: { server_sync_enabled, retention_ends_at: null },
    consent: said === "consent" ? consent : null,
  });
  const { state } = await rig.launch();
  expect(state.section().cloud).toMatchObject(cloud);
});

test("a withdrawal holds on this computer although the service could not be told", async () => {
  const { rig, send } = await consented();
  rig.faults.fail("PATCH /v1/me/preferences", { drop: true });
  expect(await send({ type: "account.cloud.disable" })).toMatchObject({
    error: { code: "network_error" },
    account: { cloud: { sync_enabled: false, consent: null } },
  });
  const { state } = await rig.launch();
  expect(state.section().cloud.blocked_reason).toBe("consent_required");
});

test("a quit right after a withdrawal does not undo it", async () => {
  const { rig, state, dispose } = await consented();
  void state.updateCloudConsent({ media_tracks_enabled: false });
  await dispose();
  expect(JSON.parse(readFileSync(rig.file("account-state.json"), "utf8"))).toMatchObject({
    consent: { media_tracks_enabled: false },
  });
});

test("a withdrawal that cannot be written is not undone by a restart; any other failed write costs no consent", async () => {
  const { rig, state } = await consented();
  const consentAtNextStart = async () => (await rig.launch()).state.section().cloud.consent;
  // A folder of that name keeps the file from being written.
  mkdirSync(rig.file(`account-state.json.${process.pid}.${Date.now().toString(36)}.tmp`));
  await state.refresh();
  expect(await consentAtNextStart()).toMatchObject(CHOICES);
  await state.updateCloudConsent({ media_tracks_enabled: false });
  expect(await consentAtNextStart()).toBeNull();
});

test("no consent is recorded that the service did not acknowledge", async () => {
  const rig = await accountRig();
  const { signIn, send, state } = await rig.launch();
  await expect(state.enableCloudSync(CHOICES)).rejects.toThrow("Your sign-in is no longer valid.");
  await signIn();
  rig.faults.fail("PATCH /v1/me/preferences", { status: 503 });
  expect(await send({ type: "account.cloud.enable", ...CHOICES, upload_existing: false })).toMatchObject({
    type: "error",
    account: { cloud: { consent: null } },
  });
});

test.each(["another sign-in", "a withdrawal"])(
  "a late answer about the account does not undo %s",
  async (what) => {
    const { rig, session, state, signIn } = await consented();
    const answer = rig.faults.hold(ME, "after");
    const refreshing = state.refresh();
    await answer.reached;
    await (what === "a withdrawal" ? state.disableCloudSync() : signIn(rig.staff));
    const { accountId } = session;
    answer.release();
    expect(await refreshing).toMatchObject({
      account: { safe_profile: { id: accountId } },
      cloud: { consent: null },
    });
  },
);

test.each([
  ["pending_email", "Verify your email address to finish setting up your account."],
  ["pending_profile", "Complete your profile at velmora.app to finish setting up your account."],
  ["locked", "This account is locked. Contact support to unlock it."],
] as const)("an account that is %s is pending", async (status, reason) => {
  const { rig, state } = await consented();
  Object.assign(rig.trader, { status, first_name: " ", developer: "yes" });
  expect((await state.refresh()).account).toMatchObject({
    status: "pending",
    reason,
    safe_profile: { display_name: "@trader", developer: false },
  });
});

test("a failed refresh shows over the known facts until one succeeds; what changes nothing is not told", async () => {
  const { rig, state, events } = await consented();
  rig.faults.fail(ME, { status: 200, body: { account: null } });
  expect(await state.refresh()).toMatchObject({
    account: { safe_profile: { id: rig.trader.id } },
    last_error: { code: "invalid_response" },
  });
  expect((await state.refresh()).last_error).toBeNull();
  events.length = 0;
  rig.pass(1);
  await state.refresh();
  expect(events).toEqual([]);
});

test("what a locked account was refused is tried again once it is unlocked", async () => {
  const { rig, state, send } = await consented();
  const tryAgain = vi.fn(async () => {});
  state.attachCloud({
    refreshGate: async () => {},
    withdraw: async () => {},
    tryAgain,
    summary: () => NO_CLOUD_CLIPS,
    on() {},
  });
  rig.trader.status = "locked";
  expect(await send({ type: "account.profile.post", clip_id: "a" })).toMatchObject({ type: "error" });
  await eventually(() => expect(state.section().account.reason).toContain("locked"));
  await state.refresh();
  expect(tryAgain).not.toHaveBeenCalled();
  rig.trader.status = "active";
  await state.refresh();
  expect(tryAgain).toHaveBeenCalledOnce();
});

test("a refresh that failed is repeated by itself", async () => {
  const rig = await accountRig();
  const { signIn, session, state } = await rig.launch();
  const timers = vi.spyOn(globalThis, "setTimeout");
  rig.faults.fail(ME, { status: 503 });
  await signIn();
  const [retry] = timers.mock.calls.find(([, delay]) => delay === 30_000)!;
  timers.mockRestore();
  expect([session.accountId, state.section().last_error?.code]).toEqual([null, "internal"]);
  await retry();
  expect([session.accountId, state.section().last_error]).toEqual([rig.trader.id, null]);
});

test("a damaged cache is moved aside, and the consent is asked for again", async () => {
  const { rig } = await consented();
  writeFileSync(rig.file("account-state.json"), "{");
  const { state } = await rig.launch();
  expect(state.blockedReason()).toBe("consent_required");
  expect(readdirSync(rig.file("")).filter((name) => name.includes(".corrupt-"))).toHaveLength(1);
});

test("a sign-out tells the uploads that their gate is shut, before the service has answered", async () => {
  const { rig, send, state } = await consented();
  const gates: unknown[] = [];
  const refreshGate = async () => gates.push(state.blockedReason());
  state.attachCloud({
    refreshGate,
    withdraw: async () => {},
    tryAgain: async () => {},
    summary: () => NO_CLOUD_CLIPS,
    on() {},
  });
  const { reached, release } = rig.faults.hold("POST /v1/auth/logout");
  const leaving = send({ type: "account.logout" });
  await reached;
  expect(gates).toEqual(["consent_required"]);
  release();
  await leaving;
  expect(gates).toEqual(["consent_required", "not_signed_in"]);
});

test("an account that is read again while its sign-out waits for the service is signed out all the same", async () => {
  const { rig, send, state } = await consented();
  const { reached, release } = rig.faults.hold("POST /v1/auth/logout");
  const leaving = send({ type: "account.logout" });
  await reached;
  await state.refresh();
  expect([state.mediaTracksConsented(), state.autoUploadEnabled()]).toEqual([false, false]);
  release();
  await leaving;
  expect([state.blockedReason(), state.refusalOfClips()]).toEqual(["not_signed_in", "consent_required"]);
});

test("a whole library that changes at once is told in one section", async () => {
  const { state, events } = await consented();
  let queued = 0;
  let changeClip = () => {};
  state.attachCloud({
    refreshGate: async () => {},
    withdraw: async () => {},
    tryAgain: async () => {},
    summary: () => ({ ...NO_CLOUD_CLIPS, queued }),
    on(_, listener) {
      changeClip = listener;
    },
  });
  events.length = 0;
  while (queued < 1000) {
    queued++;
    changeClip();
  }
  expect(state.section().cloud.sync_summary.queued).toBe(1000);
  changeClip();
  await new Promise(setImmediate);
  expect(events).toHaveLength(1);
});

test("new is only what was recorded since the last “on”, also after a restart", async () => {
  const { rig, state, send } = await consented();
  const trade = () => {
    const now = new Date().toISOString();
    return rawClip({ id: "a", openedAt: now, closedAt: now });
  };
  const earlier = trade();
  expect(state.isNewClip(earlier)).toBe(true);
  rig.pass(60);
  for (const auto_upload of [false, true]) await send({ type: "account.cloud.preferences", auto_upload });
  const { state: restarted } = await rig.launch();
  expect([earlier, trade()].map((clip) => restarted.isNewClip(clip))).toEqual([false, true]);
});
