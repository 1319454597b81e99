import { expect, test, vi } from "vitest";
import { rawClip } from "#core/library/testing/clips.ts";
import { accountRig } from "#core/online/testing/accountRig.ts";
import { uploadExport, uploadRecording } from "./automaticUploads.ts";
import type { PageEvents } from "./pageEvents.ts";
import type { Services } from "./services.ts";

test.each([
  ["while sync is on", ["recorded", "exported"]],
  ["after the sign-in has run out", ["recorded", "exported"]],
  ["after the trader has signed out", []],
  ["after the trader took it back", []],
  ["while an export begins", ["exported"]],
])("of what is recorded and exported %s, %j is uploaded", async (when, uploaded) => {
  const rig = await accountRig();
  rig.library.getClip = (id) => rawClip({ id });
  let account = await rig.launch();
  await account.signIn();
  const consent = { copy_version: 1, media_tracks_enabled: true, auto_upload: true, upload_existing: false };
  await account.send({ type: "account.cloud.enable", ...consent });
  if (when.endsWith("run out")) {
    rig.state.sessions.revokeAll(rig.trader);
    await account.session.refreshAccessToken();
  }
  if (when.endsWith("back"))
    for (const clip_id of ["recorded", "exported"])
      for (const type of ["account.cloud.upload", "account.cloud.remove-from-queue"] as const)
        await account.send({ type, clip_id });
  if (when.endsWith("signed out")) await account.send({ type: "account.logout" });
  await account.dispose();
  account = await rig.launch();

  const [recorded, exported] = [
    rawClip({ id: "recorded" }),
    rawClip({ id: "exported", exportPath: "a.mp4" }),
  ];
  const services = {
    store: { getClip: () => recorded, getSettings: () => ({ autoExportEnabled: false }) },
    vault: { isAdopted: () => true },
    account,
  } as unknown as Services;
  const queued = vi.spyOn(account.cloud, "enqueue");
  await uploadRecording(services, { type: "clip-updated", payload: recorded }, () => when.endsWith("begins"));
  await uploadExport(account, {} as PageEvents, exported, account.state.ownerOfClips);
  expect(queued.mock.calls.map(([id]) => id)).toEqual(uploaded);
});
