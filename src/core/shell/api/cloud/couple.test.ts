import { expect, onTestFinished, test, vi } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import type { ClipRecord } from "#model/clip.ts";
import { type Account, startService } from "#simulators/service/index.ts";
import { editIn, editOf, numberedEdit, renderAsTexts, wholeComputer } from "./testing/wholeComputer.ts";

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
