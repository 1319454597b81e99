import { truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { cloudEditFingerprint, isSameEdit } from "#contract/editFingerprint.ts";
import { sha256Of } from "#core/common/index.ts";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import type { ClipRecord } from "#model/clip.ts";
import { planOutputSeconds, roundSeconds } from "#model/editing/outputTime.ts";
import { editFingerprintOf } from "../sources/receipt.ts";
import { abortable, apiFailure, CloudRenderFailure } from "./failures.ts";
import { originalSourceFingerprint } from "./inputs.ts";
import { prepareCloudRenderInputs, prepareRemoteCloudRenderInputs } from "./prepareInputs.ts";
import {
  parseCloudProjectRecipe,
  parseCloudRenderRecipe,
  portableClipMetadata,
  portableSettings,
} from "./recipe.ts";

const plan = (end: number, speed = 1, more = {}) => ({
  sourceDurationSeconds: end,
  estimatedDurationSeconds: 12,
  segments: [{ start: 0, end, speed, kind: "context" }],
  ...more,
});
const recipe = (clip: object, more = {}) => ({
  clip: { ...portableClipMetadata(rawClip({ id: "c" }), "clean"), rawPath: "input:media_0", ...clip },
  template: "clean",
  settings: portableSettings({}),
  ...more,
});
const nested = (depth: number): unknown => (depth === 0 ? 1 : [nested(depth - 1)]);

test.each([
  [recipe({ userEdit: plan(5, 1, { thumbnailPath: "a.jpg" }) }), "must use input IDs"],
  [recipe({ levels: { sourceURI: "https://example.com" } }), "must use input IDs"],
  [recipe({ levels: JSON.parse('{"__proto__":1}') }), "Invalid cloud recipe property"],
  [recipe({ levels: nested(13) }), "too deeply nested"],
  [recipe({ levels: 1e15 + 1 }), "invalid number"],
  [recipe({ levels: "\0" }), "text exceeds its limit"],
  [recipe({ markers: Array(5001).fill(0) }), "too many entries"],
  [recipe({ markers: Array(70).fill("é".repeat(4000)) }), "exceeds 512 KiB"],
  [recipe({ rawPath: undefined }), "unsupported edit or source"],
  [recipe({ autoEdit: undefined }), "requires an edit plan"],
  [recipe({ userEdit: plan(5, 0.04) }), "unsupported edit or source"],
  [recipe({ vault: {} }), "unsupported edit or source"],
  [recipe({ userEdit: plan(3600.01) }), "longer than the 1-hour"],
])("recipe %# is refused: %s", (value, message) => {
  expect(() => parseCloudRenderRecipe(value)).toThrow(message);
});

test("the user's edit decides the length and keeps its own fields; a project may be long", () => {
  const value = recipe({ levels: nested(12), userEdit: plan(8000, 2, { aspect: "1:1" }) });
  expect(parseCloudProjectRecipe(value).clip.userEdit).toMatchObject({
    estimatedDurationSeconds: 4000,
    aspect: "1:1",
  });
  expect(value.clip.userEdit?.estimatedDurationSeconds).toBe(12);
});

test.each([
  ["at tenths of a second", { start: 0.3, end: 2.1, speed: 1 }, { start: 3.4, end: 5, speed: 1 }],
  ["and played three times as fast", { start: 0, end: 2, speed: 3 }, { start: 2, end: 4, speed: 3 }],
])("a project holds the very edit of its clip, which is cut %s", (_, ...cuts) => {
  const segments = cuts.map((cut) => ({ ...cut, kind: "context" as const }));
  const estimatedDurationSeconds = roundSeconds(planOutputSeconds(segments));
  const cut = { sourceDurationSeconds: 10, estimatedDurationSeconds, segments };
  const edits = [
    { autoEdit: cut },
    { userEdit: { ...cut, overlays: [], updatedAt: "2026-01-02T10:00:00.000Z" } },
  ];
  for (const edit of edits) {
    const clip = rawClip({ id: "c", ...edit });
    const sent = parseCloudProjectRecipe(recipe(portableClipMetadata(clip, clip.template)));
    expect(isSameEdit(editFingerprintOf({ recipe: sent }, clip), cloudEditFingerprint(clip))).toBe(true);
  }
});

test("the readings of a merged clip's many trades are thinned to what a recipe takes, and the result stays", () => {
  const reading = { pnl: 1, unit: "USD" } as const;
  const sent = (length: number) => {
    const pnlTimeline = Array.from({ length }, (_, atSeconds) => ({ atSeconds, ...reading }));
    const metadata = portableClipMetadata(rawClip({ id: "c", pnlTimeline }), "clean");
    return parseCloudProjectRecipe(recipe(metadata)).clip.pnlTimeline!;
  };
  expect([5000, 5001, 10_000].map((length) => sent(length).length)).toEqual([5000, 2501, 3334]);
  expect(sent(10_001).at(-1)).toMatchObject({ atSeconds: 10_000 });
});

function recording(fragments: number, fields: Partial<ClipRecord> = {}) {
  const folder = temporaryFolder(onTestFinished);
  const file = (name: string) => {
    writeFileSync(join(folder, name), name);
    return join(folder, name);
  };
  const initializationPath = file("init.mp4");
  const segments = Array.from({ length: fragments }, (_, at) => ({
    path: file(`${at}.m4s`),
    initializationPath,
    startedAt: at,
    endedAt: at + 1,
    durationSeconds: 1,
  }));
  const media = {
    rawPath: file("preview.mp4"),
    webcamPath: file("camera.WEBM"),
    exportPath: file("out.mp4"),
  };
  const vault = { directory: folder, adoptedAt: "2026", fileCount: 1, sourceBytes: 1, cameraCopied: true };
  return { folder, clip: rawClip({ id: "c", segments, ...media, vault, ...fields }) };
}

test("a clip's files become hashed inputs, and no path stays in its recipe", async () => {
  const { clip, folder } = recording(2);
  const settings = { destinationDirectory: folder, postToProfile: true };
  const { recipe, inputs } = await prepareCloudRenderInputs(clip, "story", undefined, settings);
  expect(inputs.map(({ id, role, content_type }) => `${id} ${role} ${content_type}`)).toEqual([
    "media_0 segment video/mp4",
    "media_1 init video/mp4",
    "media_2 segment video/mp4",
    "media_3 camera video/webm",
  ]);
  expect(inputs[2]).toMatchObject({ bytes: 5, sha256: sha256Of("1.m4s") });
  expect(recipe.clip.segments[1]).toMatchObject({
    path: "input:media_2",
    initializationPath: "input:media_1",
  });
  expect(recipe.settings.postToProfile).toBe(false);
  expect(JSON.stringify(recipe)).not.toContain(folder);

  const project = JSON.parse(JSON.stringify({ clip_id: "c", recipe_version: 1, recipe, inputs }));
  const elsewhere = rawClip({ id: "c", symbol: "NQ1!", rawPath: "/elsewhere/source.mp4" });
  const remote = prepareRemoteCloudRenderInputs(elsewhere, project, "clean", undefined, {});
  expect(remote.recipe).toMatchObject({ generatePreview: false, clip: { symbol: "NQ1!" } });
  expect(originalSourceFingerprint(remote.recipe.clip, remote.inputs)).toBe(
    originalSourceFingerprint(recipe.clip, inputs),
  );
  for (const damaged of [[], inputs.slice(1), [...inputs, inputs[0]!], [{ ...inputs[0]!, sha256: "AB" }]])
    expect(() =>
      prepareRemoteCloudRenderInputs(elsewhere, { ...project, inputs: damaged }, "clean", undefined, {}),
    ).toThrow(CloudRenderFailure);
});

test.each([
  [499, 1, {}, "This recording has more than 500 source files."],
  [1, 0, {}, "A recording source is empty or unavailable."],
  [1, 2 ** 30, {}, "This recording exceeds the 1 GB cloud processing limit."],
  [1, 1, { vault: undefined }, "This clip's camera recording is not in its folder yet."],
  [1, 1, { webcamOffsetSeconds: -3600 }, "This clip's camera recording is not in its folder yet."],
  [1, 1, { webcamOffsetSeconds: 86_401 }, "Source recordings longer than 24 hours require local export."],
  [
    0,
    1,
    { holes: [{ startedAt: 5, endedAt: 9, missingSeconds: 4, mediaOffsetSeconds: 5 }] },
    "The cloud cannot place the camera behind the gaps in this recording.",
  ],
  [1, 1, { symbol: "E".repeat(81) }, "This export contains unsupported edit or source settings."],
])("%i fragments, a camera of %i bytes and %o fall back", async (fragments, bytes, fields, reason) => {
  const { clip } = recording(fragments, fields);
  truncateSync(clip.webcamPath!, bytes);
  await expect(prepareCloudRenderInputs(clip, "clean", undefined, {})).rejects.toMatchObject({
    message: `${reason} Exporting locally instead.`,
  });
});

test("an abort ends the hashing, and a wait, with its own reason", async () => {
  const control = new AbortController();
  const reason = new Error("cancelled");
  const options = { signal: control.signal, onProgress: () => control.abort(reason) };
  const waiting = expect(abortable(new Promise(() => {}), control.signal)).rejects.toBe(reason);
  await expect(prepareCloudRenderInputs(recording(1).clip, "clean", undefined, {}, options)).rejects.toBe(
    reason,
  );
  await waiting;
});

test("the service's own code is found behind the desktop's", () => {
  const cause = { status: 409, code: "conflict", body: { error: { code: "resource_limit" } } };
  expect(apiFailure({ code: "conflict", cause })).toEqual({ code: "resource_limit", status: 409 });
  expect(apiFailure({ code: "timeout", status: 0 })).toEqual({ code: "timeout" });
});
