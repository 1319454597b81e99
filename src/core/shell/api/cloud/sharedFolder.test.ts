import { expect, onTestFinished, test, vi } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import { startService } from "#simulators/service/index.ts";
import { editIn, numberedEdit, renderAsTexts, wholeComputer } from "./testing/wholeComputer.ts";

const CONSENT = { copy_version: 1, media_tracks_enabled: false, auto_upload: true, upload_existing: false };

test("a clip whose folder a sync program has brought is no existing one to upload, and is posted through its own layout", async () => {
  const service = await startService();
  onTestFinished(service.stop);
  vi.useFakeTimers({ toFake: ["Date"] });
  renderAsTexts(service);
  const [desk, laptop] = [await wholeComputer(service, true), await wholeComputer(service, false)];
  for (const { signIn, send } of [desk, laptop]) {
    await signIn();
    await send({ type: "account.cloud.enable", ...CONSENT });
  }
  const { id } = desk.clip!;
  const chart = { id: "chart", kind: "chart", rect: { x: 0, y: 0, width: 1, height: 1 }, z: 0 } as const;
  const mine = { id: "mine", name: "Mine", aspect: "square", background: "#000", elements: [chart] };
  await desk.request("saveLayout", mine as never);
  await desk.request("saveClipEdit", id, { ...numberedEdit(1), selectedLayoutId: "mine" });
  await desk.request("renderClip", id, "clean", undefined, "upload");
  await eventually(() => expect(desk.account.cloud.view(id).state).toBe("synced"));

  await laptop.store.upsertClip({ ...desk.clip!, isFound: true });
  const own = { id: "recorded here" };
  expect(await laptop.account.cloud.withoutOthers([{ id }, own])).toEqual([own]);
  expect(await desk.account.cloud.withoutOthers([{ id }])).toEqual([{ id }]);
  await laptop.request("renderClip", id, "clean", undefined, "post");
  await eventually(() => expect(editIn(service.state.clips.find(service.trader, id)?.post?.video)).toBe(1));
});
