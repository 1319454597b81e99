import { expect, onTestFinished, test, vi } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { type Account, startService } from "#simulators/service/index.ts";
import { onlineDesk } from "./testing/onlineDesk.ts";
import {
  editIn,
  editOf,
  numberedEdit,
  renderAsTexts,
  type WholeComputer,
  wholeComputer,
} from "./testing/wholeComputer.ts";

/** Two people trade on one computer, each with an account. Whatever one of them does, the other finds all as it was. */

const CONSENT = { copy_version: 1, media_tracks_enabled: true, auto_upload: true, upload_existing: false };

async function couple() {
  const service = await startService();
  onTestFinished(service.stop);
  vi.useFakeTimers({ toFake: ["Date"] });
  renderAsTexts(service);
  const { state, trader, staff: partner } = service;
  const desk = await wholeComputer(service, true);
  const { id } = desk.clip!;
  const come = async (who: Account, computer = desk) => {
    await computer.signIn(who);
    if (computer.account.state.blockedReason())
      await computer.send({ type: "account.cloud.enable", ...CONSENT });
    await computer.look();
  };
  return {
    ...{ service, trader, partner, desk, id, come },
    copyOf: (who: Account) => state.clips.find(who, id),
    async replace(who: Account) {
      await desk.account.cloud.idle();
      await desk.send({ type: "account.logout" });
      await come(who);
    },
    pass: (seconds: number) => vi.setSystemTime(Date.now() + seconds * 1000),
  };
}

test("what one posts is made on the edit that their own notebook has saved", async () => {
  const { service, trader, partner, desk, id, come, replace, copyOf, pass } = await couple();
  const saved = () => copyOf(trader)?.project?.recipe as { clip: ClipRecord };
  await come(trader);
  await desk.request("saveClipEdit", id, numberedEdit(1));
  await desk.request("renderClip", id, "clean", undefined);
  await eventually(() => expect(editOf(saved()?.clip)).toBe(1));

  await replace(partner);
  pass(1);
  await desk.request("renderClip", id, "clean", undefined, "upload");
  await eventually(() => expect(copyOf(partner)?.project).toBeDefined());

  const notebook = await wholeComputer(service, false);
  await come(trader, notebook);
  await eventually(() => expect(notebook.clip).toBeDefined());
  await notebook.request("ensureCloudClipSource", id);
  pass(1);
  await notebook.request("saveClipEdit", id, numberedEdit(2));
  await notebook.request("saveClipCloudEdits", id);

  await replace(trader);
  await desk.request("renderClip", id, "clean", undefined, "post");
  await eventually(() => expect(editIn(copyOf(trader)?.post?.video)).toBe(2));
  expect(editOf(saved().clip)).toBe(2);
});

test("without an account nothing is told of the last one's cloud library, nor ordered there", async () => {
  const { trader, desk, id, come, copyOf } = await couple();
  await come(trader);
  await desk.request("renderClip", id, "clean", undefined, "upload");
  await eventually(() => expect(desk.account.cloud.view(id).state).toBe("synced"));
  await desk.send({ type: "account.logout" });
  const { account } = desk;
  account.events.length = 0;
  account.cloudQueues.emit("clip", account.cloud.view(id));
  expect(account.events).toEqual([]);
  expect(await desk.send({ type: "account.cloud.list" })).toMatchObject({ clips: [] });
  expect(await desk.send({ type: "account.cloud.delete-cloud-copy", clip_id: id })).toMatchObject({
    error: { code: "not_signed_in" },
  });
  await come(trader);
  await account.cloud.idle();
  expect(copyOf(trader)).toBeDefined();
});

test.each([
  ["a new clip", "stays here until it is chosen", "nobody", false],
  ["a new clip", "stays here until it is chosen", "the partner", false],
  ["a clip that was chosen", "is synced once its trader is back", "nobody", true],
  ["a clip that was chosen", "is synced once its trader is back", "the partner", true],
])("%s %s if %s is signed in when its export ends", async (_, __, who, isChosen) => {
  const { state, trader, staff: partner, hold, start, record, store, pass } = await onlineDesk();
  const application = await start();
  const { signIn, send, exporter } = application;
  await signIn();
  await send({ type: "account.cloud.enable", ...CONSENT, auto_upload: !isChosen });
  pass(60);
  const now = new Date().toISOString();
  const { id } = await record({ openedAt: now, closedAt: now });
  const goOn = hold();
  const share = isChosen ? "upload" : undefined;
  const exported = exporter.export(id, { trigger: isChosen ? "manual" : "automatic", share });
  if (isChosen)
    await eventually(async () => expect(await application.cloud.awaitedExports()).toHaveLength(1));
  pass(1);
  await send({ type: "account.logout" });
  if (who === "the partner") {
    await signIn(partner);
    await send({ type: "account.cloud.enable", ...CONSENT });
  }
  pass(1);
  goOn();
  await exported;
  expect(store.getClip(id)?.status).toBe("ready");
  await application.cloud.idle();
  if (who === "the partner") await send({ type: "account.logout" });
  await signIn();
  if (!isChosen) {
    await application.cloud.idle();
    expect(application.cloud.view(id).state).toBe("local_only");
    await send({ type: "account.cloud.upload", clip_id: id, source: "export" });
  }
  await eventually(() => expect(state.clips.find(trader, id)?.objects).toHaveProperty("export"));
  expect(state.clips.find(partner, id)).toBeUndefined();
});

test("each has the starter layouts as they have designed them, on every computer", async () => {
  const { service, trader, partner, desk, id, come, replace, copyOf, pass } = await couple();
  const notebook = await wholeComputer(service, true);
  const STARTER = "builtin-mobile-vertical";
  const starterOn = async ({ request }: WholeComputer) =>
    (await request("listLayouts")).find((layout) => layout.id === STARTER)!;
  const design = async (computer: WholeComputer, background: string) => {
    pass(60);
    await computer.request("saveLayout", { ...(await starterOn(computer)), background });
  };
  const share = async (computer: WholeComputer, clipId: string) => {
    await computer.request("saveClipEdit", clipId, { ...numberedEdit(1), selectedLayoutId: STARTER });
    await computer.request("renderClip", clipId, "clean", undefined, "upload");
    await eventually(() => expect(computer.account.cloud.view(clipId).state).toBe("synced"));
  };
  const inCloud = (who: Account, clipId: string) =>
    (service.state.clips.find(who, clipId)!.project!.recipe as { layout: ClipLayout }).layout.background;

  await come(partner, notebook);
  await design(notebook, "#111111");
  const partners = notebook.clip!.id;
  await share(notebook, partners);

  await come(trader);
  await design(desk, "#222222");
  await share(desk, id);
  for (const [who, background] of [
    [partner, "#111111"],
    [trader, "#222222"],
  ] as const) {
    await replace(who);
    await eventually(async () => expect((await starterOn(desk)).background).toBe(background));
  }
  await notebook.look();
  expect((await starterOn(notebook)).background).toBe("#111111");
  expect([inCloud(partner, partners), inCloud(trader, id)]).toEqual(["#111111", "#222222"]);
  expect(copyOf(partner)).toBeUndefined();
});
