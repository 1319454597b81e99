import { expect, onTestFinished, test, vi } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import { startService } from "#simulators/service/index.ts";
import { wholeComputer } from "./testing/wholeComputer.ts";

const CONSENT = { copy_version: 1, media_tracks_enabled: true, auto_upload: true, upload_existing: false };

test.each(["desk", "web site"])(
  "a cloud copy that was deleted on the %s does not return with another computer's export until it is asked for",
  async (place) => {
    const service = await startService();
    onTestFinished(() => service.stop());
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

    if (place === "desk") await desk.send({ type: "account.cloud.delete-cloud-copy", clip_id });
    else service.state.clips.remove(copy()!);
    await eventually(() => expect(copy()).toBeUndefined());
    await lookLater(laptop);
    await eventually(() => expect(laptop.clip?.cloudSource).toBeUndefined());
    await lookLater(desk);
    for (const { request, account, clip } of [laptop, desk]) {
      await request("renderClip", clip!.id, "clean", undefined);
      await account.cloud.idle();
      expect(copy()).toBeUndefined();
    }

    await laptop.send({ type: "account.cloud.upload", clip_id, source: "export" });
    await laptop.account.cloud.idle();
    expect(copy()?.objects.export).toBeDefined();
  },
);
