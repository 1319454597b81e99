import { expect, test } from "vitest";
import { rawClip } from "#core/library/testing/clips.ts";
import { accountRig } from "#core/online/testing/accountRig.ts";
import { uploadExport, uploadRecording } from "./automaticUploads.ts";
import type { PageEvents } from "./pageEvents.ts";
import type { Services } from "./services.ts";

test.each([
  ["has run out", "blocked"],
  ["was ended by the trader", "local_only"],
])("what is recorded and exported while the sign-in %s is %s", async (how, state) => {
  const rig = await accountRig();
  let account = await rig.launch();
  await account.signIn();
  const consent = { copy_version: 1, media_tracks_enabled: true, auto_upload: true, upload_existing: false };
  await account.send({ type: "account.cloud.enable", ...consent });
  if (how === "has run out") rig.state.sessions.revokeAll(rig.trader);
  await account.send(how === "has run out" ? { type: "account.profile.get" } : { type: "account.logout" });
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
  uploadRecording(services, { type: "clip-updated", payload: recorded });
  await uploadExport(account, {} as PageEvents, exported, account.state.ownerOfNewClips());
  const { journal } = account.cloudQueues.of(rig.trader.id);
  await account.dispose();
  expect([recorded, exported].map(({ id }) => journal.of(id))).toMatchObject([
    { state, media_tracks_included: state === "blocked" },
    { state, source: state === "blocked" ? "export" : null },
  ]);
});
