import { expect, test } from "vitest";
import type { ClipRecord } from "#model/clip.ts";
import { withVoice } from "#model/exporting/voice.ts";
import { cloudEditFingerprint } from "./editFingerprint.ts";
import { cloudLacks, projectStateOf } from "./projectState.ts";

const clip = { id: "a", durationSeconds: 60, template: "clean", markers: [] } as unknown as ClipRecord;
const saved = {
  ...{ accountId: "ada", revision: 3, localEditsPending: false },
  savedEditFingerprint: cloudEditFingerprint(clip),
};

test.each<[string, Partial<ClipRecord>, ReturnType<typeof cloudLacks>, string]>([
  ["was never saved", {}, "nothing", "not-synced"],
  ["another account has saved", { cloudProject: { ...saved, accountId: "bob" } }, "nothing", "not-synced"],
  ["is saved", { cloudProject: saved }, "nothing", "synced"],
  ["came from there", { cloudProject: { ...saved, savedEditFingerprint: undefined } }, "nothing", "synced"],
  ["was edited since", { cloudProject: saved, template: "vertical" }, "edit", "dirty"],
  ["was muted since", { cloudProject: saved, autoEdit: withVoice(clip, false) }, "voice", "dirty"],
  [
    "an older edit may have replaced",
    { cloudProject: { ...saved, localEditsPending: true } },
    "edit",
    "dirty",
  ],
])("what the cloud lacks of a clip that %s", (_, fields, lacking, state) => {
  expect(cloudLacks({ ...clip, ...fields }, "ada")).toBe(lacking);
  expect(projectStateOf({ ...clip, ...fields }, "ada").state).toBe(state);
});
