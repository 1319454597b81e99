import { expect, test } from "vitest";
import { rawClip } from "#core/library/testing/clips.ts";
import { accountRig } from "#core/online/testing/accountRig.ts";
import { uploadExport, uploadRecording } from "./automaticUploads.ts";
import type { PageEvents } from "./pageEvents.ts";
import type { Services } from "./services.ts";

test.each([
  ["after the sign-in has run out", "blocked"],
  ["after the trader has signed out", "local_only"],
  ["after the trader took it back", "local_only"],
])("what is recorded and exported %s is %s", async (when, state) => {
  const rig = await accountRig();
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
  await uploadRecording(services, { type: "clip-updated", payload: recorded });
  await uploadExport(account, {} as PageEvents, exported, account.state.ownerOfNewClips());
  const { journal } = account.cloud;
  await account.dispose();
  expect([recorded, exported].map(({ id }) => journal.of(id))).toMatchObject([
    { state, media_tracks_included: state === "blocked" },
    { state, source: state === "blocked" ? "export" : null },
  ]);
});
