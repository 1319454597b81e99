import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import type { AccountCommand } from "#contract/account/commands.ts";
import { UNKNOWN_POST } from "#core/cloud/sync/entry.ts";
import { silentLogger } from "#core/common/index.ts";
import type { Account } from "#simulators/service/index.ts";
import { AccountChannel, buildAccountBootstrapSection } from "./index.ts";
import { accountRig } from "./testing/accountRig.ts";

const PNG = Buffer.from("89504e470d0a1a0afbff", "hex");

async function signedIn() {
  const rig = await accountRig();
  const layer = await rig.launch();
  await layer.signIn();
  return { rig, ...layer };
}

test("signed out, a launch asks the service nothing", async () => {
  const rig = await accountRig();
  const { problems } = await rig.launch();
  expect([problems, rig.faults.requests()]).toEqual([[], []]);
});

test("an unsafe origin is ignored, and production keeps its own folder but the same installation", async () => {
  const rig = await accountRig();
  const development = await rig.launch({ VELMORA_API_ORIGIN: "http://example.com" });
  expect(development.api.origin).toBe("http://localhost:8080");
  expect(development.problems).toEqual(["VELMORA_API_ORIGIN was ignored because it is not a valid origin."]);
  const production = await rig.launch({ ...rig.environment, VELMORA_APP_ENV: "production" });
  expect([production.api.origin, existsSync(rig.file("../account-production"))]).toEqual([
    "https://api.velmora.app",
    true,
  ]);
  expect(production.session.view().installation_id).toBe(development.session.view().installation_id);
});

test("a step of the start that fails stops none behind it", async () => {
  const { rig } = await signedIn();
  mkdirSync(rig.file("activity-outbox.json"));
  const { problems, state } = await rig.launch();
  expect(problems).toEqual([expect.stringContaining("could not complete its activity outbox")]);
  expect(state.section().account.safe_profile?.id).toBe(rig.trader.id);
});

test("whichever of its files is damaged, the layer starts and works, and the damaged one is kept", async () => {
  const { rig, cloudQueues, session } = await signedIn();
  const change = async ({ cloudQueues, send, signIn }: Awaited<ReturnType<typeof rig.launch>>) => {
    await signIn();
    await send({ type: "account.cloud.disable" });
    await cloudQueues.current.journal.update("changed", { state: "paused" });
  };
  await cloudQueues.current.journal.update("clip", { state: "paused" });
  await session.close();
  const contents = () =>
    readdirSync(rig.file(""), { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => [join(parentPath, name), readFileSync(join(parentPath, name))] as const);
  const whole = contents().filter(([path]) => !path.endsWith(".jsonl"));
  expect(whole).toHaveLength(4);
  for (const [path, content] of whole)
    for (const damaged of [content.subarray(0, content.length / 2), Buffer.alloc(99), Buffer.from("[7]")]) {
      writeFileSync(path, damaged);
      await change(await rig.launch());
      const isKept = contents().some(([, kept]) => kept.equals(damaged));
      expect(isKept, `${path}: ${damaged}`).toBe(true);
    }
});

test("a keychain that answers late signs nobody out, and is not waited for without a saved sign-in", async () => {
  const rig = await accountRig();
  await rig.launch(rig.environment, new Promise(() => {}));
  await (await rig.launch()).signIn();

  const available = vi.spyOn(rig.keychain, "isAvailable").mockReturnValue(false);
  const { state } = await rig.launch(rig.environment, setTimeout(200).then(available.mockRestore));
  expect(state.section()).toMatchObject({
    account: { status: "active" },
    session: { persistence: "encrypted" },
  });
});

test("without an account layer every command is answered with a record", async () => {
  const channel = new AccountChannel(undefined, vi.fn(), () => [], silentLogger);
  expect(await channel.answer({ type: "developer.overview" })).toMatchObject({
    error: { code: "api_unavailable" },
    account: { cloud: { available: false } },
  });
});

test.each([
  ["did not start", undefined],
  ["is still starting", { hydrate: () => new Promise<never>(() => {}) }],
  ["could not be read", { hydrate: () => Promise.reject(new Error("no")) }],
])("the page's first answer says when the account service %s", async (words, state) => {
  expect(await buildAccountBootstrapSection(state)).toMatchObject({
    status: "unavailable",
    reason: expect.stringContaining(words),
  });
});

test("a profile is edited, and the web site shows it with its picture", async () => {
  const { rig, send } = await signedIn();
  await send({
    type: "account.profile.update",
    settings: { bio: "<b>NQ</b>", socials: { x: "me", twitch: "me" } },
  });
  await send({
    type: "account.profile.avatar.set",
    bytes: PNG.toString("base64"),
    content_type: "image/png",
  });
  const answer = await send({
    type: "account.profile.update",
    settings: { socials: { x: "me", twitch: "" } },
  });
  if (answer.type !== "profile") return expect.unreachable();
  expect(answer.profile.socials).toEqual({ x: "me" });
  expect(Buffer.from(await (await fetch(answer.profile.avatar_url!)).arrayBuffer())).toEqual(PNG);

  await send({ type: "account.profile.open", target: "profile" });
  expect(await (await fetch(rig.opened[0]!)).text()).toContain("&lt;b&gt;NQ");
  expect(await send({ type: "account.profile.avatar.clear" })).toMatchObject({
    profile: { avatar_url: null },
  });
  expect(await send({ type: "account.profile.update", settings: { socials: { x: "a b" } } })).toMatchObject({
    error: { message: expect.stringContaining("socials.x is not a handle.") },
  });
});

test.each<[string, string, AccountCommand]>([
  [
    "Saving your profile.",
    "PATCH /v1/me/profile/settings",
    { type: "account.profile.update", settings: { bio: "NQ" } },
  ],
  [
    "Turning on cloud sync.",
    "PATCH /v1/me/preferences",
    {
      type: "account.cloud.enable",
      copy_version: 4,
      media_tracks_enabled: false,
      auto_upload: true,
      upload_existing: false,
    },
  ],
])(
  "what the service was too busy for and nobody sends again has to be done again: %s",
  async (undone, route, command) => {
    const { rig, send } = await signedIn();
    rig.faults.fail(route, { status: 503, times: 9 });
    const error = { what_is_blocked: undone, next_action: "Do it again in a while." };
    expect(await send(command)).toMatchObject({ type: "error", error });
  },
);

test.each(["iVBO Rw==", PNG.toString("base64url"), "QR==", "===="])(
  "the picture %j is not sent",
  async (bytes) => {
    const { rig, send } = await signedIn();
    expect(
      await send({ type: "account.profile.avatar.set", bytes, content_type: "image/png" }),
    ).toMatchObject({
      error: { message: "That picture could not be read, so nothing was uploaded." },
    });
    expect(rig.faults.requests("PUT /v1/me/profile/avatar")).toEqual([]);
  },
);

test("every address that the application opens is on the web site, and its own page learns only the host", async () => {
  const { rig, send } = await signedIn();
  const { host } = new URL(rig.state.origins.site);
  for (const target of ["dashboard", "support", "register", "password-reset"] as const) {
    expect(await send({ type: "account.open", target })).toEqual({ type: "opened", target, host });
    expect((await fetch(rig.opened.pop()!)).status).toBe(200);
  }
  await send({ type: "account.profile.open", target: "clip", clip_id: "a/b" });
  await send({ type: "account.profile.open", target: "clip", clip_id: ".." });
  rig.trader.username = null;
  expect(await send({ type: "account.profile.open", target: "profile" })).toMatchObject({
    error: { code: "profile_handle_required" },
  });
  expect(rig.opened).toEqual([`http://${host}/c/a%2Fb`]);

  rig.opener.openExternal = () => Promise.reject(new Error("Nothing could open it."));
  expect(await send({ type: "account.open", target: "support" })).toMatchObject({
    error: { message: "Your web browser could not be opened." },
  });
});

test("tickers are searched, and a clip that the service never saw is not posted", async () => {
  const { send } = await signedIn();
  expect(await send({ type: "tickers.search", asset_class: "future", q: "nq", limit: 2 })).toMatchObject({
    results: { tickers: [{ symbol: "NQ" }, { symbol: "MNQ" }] },
  });
  expect(await send({ type: "account.profile.clip-status", clip_id: "a" })).toMatchObject({
    status: { posted: false, public_url: null },
  });
});

test.each<AccountCommand>([
  { type: "account.sign-in.start" },
  { type: "account.cloud.disable" },
  { type: "account.profile.get" },
  { type: "account.profile.clips" },
  { type: "account.profile.clip-status", clip_id: "a" },
])("$type refuses answers of the wrong shape", async (command) => {
  const { rig, send } = await signedIn();
  for (const body of ["", "null", "[]", '{"items":7}']) {
    rig.faults.fail("*", { status: 200, body });
    expect(await send(command)).toMatchObject({ error: { code: "invalid_response" } });
  }
});

const PUBLIC_CLIP = { id: "p", handle: "t", direction: "long", video_url: "https://v.example" };
const SOMETIME = "2026-03-02T15:00:00.000Z";

test.each<[AccountCommand, object, object]>([
  [
    { type: "tickers.search", asset_class: "forex" },
    {
      ...{ asset_class: "forex", query: "" },
      tickers: [null, { ticker: "EURUSD", asset_class: "forex", locale: null }, { ticker: 7 }],
    },
    { results: { tickers: [{ ticker: "EURUSD", name: "" }] } },
  ],
  [
    { type: "account.profile.get" },
    { links: [{ url: "https://a.example" }, { title: "B", url: "https://b.example" }], updated_at: SOMETIME },
    { profile: { links: [{ title: "B" }] } },
  ],
  [
    { type: "account.profile.clips" },
    { items: [null, PUBLIC_CLIP, { ...PUBLIC_CLIP, captured_at: SOMETIME, posted_at: SOMETIME }] },
    { clips: [{ id: "p", captured_at: SOMETIME }] },
  ],
])("%o leaves out only what cannot be used", async (command, body, answer) => {
  const { rig, send } = await signedIn();
  rig.faults.fail("*", { status: 200, body });
  expect(await send(command)).toMatchObject(answer);
});

test("a journal that names no account goes to the one that used it last, and to no other", async () => {
  const { rig, send, dispose } = await signedIn();
  await send({ type: "account.logout" });
  await dispose();
  writeFileSync(
    rig.file("cloud-sync-journal.json"),
    `{"version": 1, "clips": {"a": {
      "clip_id": "a", "state": "synced", "blocked_reason": null, "error": null, "attempts": 1,
      "bytes_sent": 9, "bytes_total": 9, "media_tracks_included": false, "posted": true, "cloud_created": true,
      "upload": null, "source_checksum": null, "source_uploaded": true, "thumbnail_uploaded": true,
      "synced_fingerprint": null, "cloud_updated_at": null, "synced_at": null, "queued_at": null,
      "updated_at": "2026-03-04T15:00:00.000Z"
    }}}`,
  );
  const later = await rig.launch();
  const listedFor = (account: Account) =>
    later.signIn(account).then(() => later.send({ type: "account.cloud.list" }));
  expect(await listedFor(rig.staff)).toMatchObject({ clips: [] });
  expect(await listedFor(rig.trader)).toMatchObject({
    clips: [{ clip_id: "a", state: "synced", posted: true }],
  });
});

test("a sign-out first clears the stored sign-in, and then takes down the post that still waits for it", async () => {
  const { rig, send, cloudQueues } = await signedIn();
  const cloud = cloudQueues.current;
  const TAKE_DOWN = "DELETE /v1/clips/:clipId/post";
  await cloud.journal.update("a", { state: "synced", posted: UNKNOWN_POST });
  const answers = () => rig.faults.requests(TAKE_DOWN).map(({ status }) => status);
  // It is tried again at once, and then later.
  rig.faults.fail(TAKE_DOWN, { status: 503, times: 2 });
  expect(await send({ type: "account.profile.unpost", clip_id: "a" })).toMatchObject({ type: "error" });
  await expect.poll(answers).toEqual([503, 503]);
  const takeDown = rig.faults.hold(TAKE_DOWN);
  // The sign-out waits for the post no longer than 5 s, which do not pass here.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const signOut = send({ type: "account.logout" });
  await takeDown.reached;
  vi.useRealTimers();
  // Whoever quits now has signed out.
  await expect.poll(() => existsSync(rig.file("credentials.bin"))).toBe(false);
  takeDown.release();
  await signOut;
  expect(answers()).toEqual([503, 503, 404]);
  expect(cloud.view("a")).toMatchObject({ posted: false });
});

test("posted clips are listed when the service says no more of them than it must", async () => {
  const { rig, send } = await signedIn();
  const at = "2026-03-04T15:00:00Z";
  const clip = {
    id: "c1",
    handle: "ada",
    display_name: null,
    direction: "long",
    captured_at: at,
    video_url: "https://v.example/1",
    posted_at: at,
  };
  rig.faults.fail("GET /v1/me/profile/clips", { status: 200, body: { items: [clip] } });
  expect(await send({ type: "account.profile.clips" })).toMatchObject({
    clips: [{ id: "c1", views: 0, pnl: { amount: null, unit: "unknown", currency: null, proven: false } }],
    next_cursor: null,
  });
});
