import { expect, onTestFinished, test, vi } from "vitest";
import { Reconciler } from "#core/cloud/sync/reconciler.ts";
import { eventually } from "#core/common/testing/eventually.ts";
import { startService } from "#simulators/service/index.ts";
import { renderAsTexts, wholeComputer } from "./testing/wholeComputer.ts";

const CONSENT = { copy_version: 1, media_tracks_enabled: true, auto_upload: true, upload_existing: false };

test.each([
  ["desk", "has only opened the clip"],
  ["web site", "has only opened the clip"],
  ["desk", "has exported the clip before"],
])(
  "a cloud copy that was deleted on the %s does not return with the export of a computer that %s",
  async (place, story) => {
    const service = await startService();
    onTestFinished(() => service.stop());
    renderAsTexts(service);
    vi.useFakeTimers({ toFake: ["Date"] });
    const [desk, laptop] = [await wholeComputer(service, true), await wholeComputer(service, false)];
    for (const { signIn, send } of [desk, laptop]) {
      await signIn();
      await send({ type: "account.cloud.enable", ...CONSENT });
    }
    const clip_id = desk.clip!.id;
    const copy = () => service.state.clips.find(service.trader, clip_id);
    const lookLater = (computer: typeof desk) => {
      vi.setSystemTime(Date.now() + 3_600_000);
      return computer.look();
    };
    await desk.send({ type: "account.cloud.upload", clip_id, source: "raw" });
    await desk.account.cloud.idle();
    await lookLater(laptop);
    await eventually(() => expect(laptop.clip).toBeDefined());
    await laptop.request("ensureCloudClipSource", clip_id);
    if (story.includes("exported")) {
      await laptop.request("renderClip", clip_id, "clean", undefined);
      await laptop.account.cloud.idle();
      expect(laptop.account.cloud.view(clip_id).state).toBe("synced");
    }
    // It exports before it has compared its queue with the cloud.
    const comparing = vi.spyOn(Reconciler.prototype, "run").mockResolvedValue();

    if (place === "desk") await desk.send({ type: "account.cloud.delete-cloud-copy", clip_id });
    else service.state.clips.remove(copy()!);
    await eventually(() => expect(copy()).toBeUndefined());
    await lookLater(laptop);
    await eventually(() => expect(laptop.clip?.cloudSource).toBeUndefined());
    await laptop.request("renderClip", clip_id, "clean", undefined);
    await laptop.account.cloud.idle();
    expect(copy()).toBeUndefined();
    expect(laptop.account.cloud.view(clip_id)).toMatchObject({ state: "local_only", error: null });
    comparing.mockRestore();
    await lookLater(desk);
    await desk.request("renderClip", clip_id, "clean", undefined);
    await desk.account.cloud.idle();
    expect(copy()).toBeUndefined();

    await laptop.send({ type: "account.cloud.upload", clip_id, source: "export" });
    await laptop.account.cloud.idle();
    expect(copy()?.objects.export).toBeDefined();
  },
);
