import { cpSync, mkdirSync, readdirSync, rmSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "#core/library/testing/clips.ts";
import type { ClipRecord } from "#model/clip.ts";
import { exportFault } from "#model/exporting/exportFreshness.ts";
import { withVoice } from "#model/exporting/voice.ts";
import { SharedComputer } from "./testing/sharedComputer.ts";

/** Two computers of one trader, each with a library of its own. A sync program keeps their "Videos" the same. */

const [A, B] = ["a", "b"].map((digit) => `${digit.repeat(8)}-0000-4000-8000-000000000000`) as [
  string,
  string,
];

/** Brings each file to where it is missing or older, but for those that are still on their way. */
function sync(computers: readonly SharedComputer[], onTheirWay = /^$/): void {
  const places = computers.map(({ videos }) => videos);
  const files = places.flatMap((videos) =>
    readdirSync(videos, { recursive: true, encoding: "utf8" }).filter((name) =>
      statSync(join(videos, name)).isFile(),
    ),
  );
  const timeOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  for (const name of new Set(files)) {
    if (onTheirWay.test(name)) continue;
    const [older, newer] = places.map((videos) => join(videos, name)).sort((a, b) => timeOf(a) - timeOf(b));
    if (timeOf(older!) === timeOf(newer!)) continue;
    mkdirSync(dirname(older!), { recursive: true });
    rmSync(older!, { force: true });
    cpSync(newer!, older!, { preserveTimestamps: true });
  }
}

async function twoComputers() {
  const folder = temporaryFolder(onTestFinished);
  onTestFinished(() => void vi.unstubAllEnvs());
  const [desk, laptop] = ["desk", "laptop"].map((name) => new SharedComputer(join(folder, name)));
  const both = [desk!, laptop!];
  await desk!.start();
  for (const id of [A, B]) await desk!.record(id);
  return { desk: desk!, laptop: laptop!, both };
}

const editedAt = (updatedAt: string) => ({
  userEdit: {
    ...{ sourceDurationSeconds: 3, estimatedDurationSeconds: 1, overlays: [], updatedAt },
    segments: [{ start: 0, end: 1, speed: 1, kind: "context" as const }],
  },
});

/** The trader cuts a clip, names it, and leaves the voice out. */
const finished = (latest: ClipRecord): Partial<ClipRecord> => ({
  ...editedAt("2026-02-01T10:00:00.000Z"),
  ...{ symbol: "NQ", symbolEditedAt: "2026-02-01T10:00:00.000Z", autoEdit: withVoice(latest, false) },
});

const isFinished = {
  symbol: "NQ",
  status: "ready",
  exportPath: expect.stringMatching(/\.mp4$/),
  userEdit: { updatedAt: "2026-02-01T10:00:00.000Z" },
  autoEdit: { isVoiced: false },
};

test.each([
  ["after", false],
  ["before", true],
])(
  "a look at a clip on the one computer, %s the other one's work on it arrives, undoes nothing of that",
  async (_, isEarly) => {
    const { desk, laptop, both } = await twoComputers();
    sync(both);
    await laptop.start();
    await desk.change(A, finished);
    await desk.export(A);
    if (!isEarly) sync(both);
    const opened = await laptop.open(A);
    if (!isEarly) expect(opened).toMatchObject(isFinished);
    for (const computer of [desk, laptop, desk]) {
      sync(both);
      await computer.start();
      expect(computer.read(A)).toMatchObject(isFinished);
    }

    // Whoever knows of a choice may change it.
    await laptop.change(A, (latest) => ({ autoEdit: withVoice(latest, true) }));
    sync(both);
    expect(await desk.open(A)).toMatchObject({ ...isFinished, autoEdit: { isVoiced: true } });
  },
);

test("seconds whose fragments come after a clip was opened are lost on neither computer", async () => {
  const { desk, laptop, both } = await twoComputers();
  await desk.open(A);
  sync(both, /-[12]\.m4s$|preview/);
  await laptop.start();
  const lostFootage = [1, 2].map((start) => ({ start, end: start + 1 }));
  expect(await laptop.open(A)).toMatchObject({ lostFootage, hasGaps: true });
  await laptop.export(A);
  expect(laptop.sent.at(-1)).toMatchObject({ seconds: [0] });
  sync(both);
  await desk.start();
  expect(desk.read(A)).toMatchObject({ hasGaps: false });
  for (const computer of [desk, laptop]) {
    const opened = await computer.open(A);
    expect([opened.lostFootage, opened.hasGaps]).toEqual([undefined, false]);
    await computer.post(A);
    expect(computer.sent.at(-1)).toMatchObject({ seconds: [0, 1, 2] });
  }
});

test("an edit that was made offline counts, though the other computer has changed another clip since", async () => {
  const { desk, laptop, both } = await twoComputers();
  sync(both);
  await laptop.start();
  await laptop.change(A, () => editedAt("2026-02-01T10:00:00.000Z"));
  await desk.change(B, () => editedAt("2026-02-01T11:00:00.000Z"));
  sync(both);
  for (const computer of [desk, laptop]) {
    await computer.start();
    expect([A, B].map((id) => computer.read(id).userEdit?.updatedAt)).toEqual([
      "2026-02-01T10:00:00.000Z",
      "2026-02-01T11:00:00.000Z",
    ]);
  }
});

test("an exported clip that is edited on one computer has changed since its export on both", async () => {
  const { desk, laptop, both } = await twoComputers();
  await desk.export(A);
  sync(both);
  await laptop.start();
  await laptop.change(A, () => editedAt("2026-02-01T10:00:00.000Z"));
  sync(both);
  await desk.open(A);
  for (const computer of both) expect(exportFault(computer.read(A), [])).toBe("changed");
});

test("a clip counts as recorded here on no other computer, whoever has written into its folder last", async () => {
  const { desk, laptop, both } = await twoComputers();
  for (const computer of [desk, laptop]) {
    await computer.start();
    await computer.change(A, finished);
    sync(both);
  }
  for (const computer of both) await computer.start();
  // Else it would be uploaded unasked.
  expect(both.map((computer) => computer.read(A).isFound)).toEqual([undefined, true]);
});

test("a clip that is to be posted as it was uploaded has what was edited on the other computer since", async () => {
  const { desk, laptop, both } = await twoComputers();
  sync(both);
  await laptop.start();
  await laptop.change(A, finished);
  sync(both);
  expect(await desk.readBeforePost(A)).toMatchObject({ symbol: "NQ", autoEdit: { isVoiced: false } });
});

test("a voice that was left out again stays out, though an older library that has it is put back", async () => {
  const { desk, laptop, both } = await twoComputers();
  const choose = (computer: SharedComputer, isVoiced: boolean) =>
    computer.change(A, (latest) => ({ autoEdit: withVoice(latest, isVoiced) }));
  await choose(desk, false);
  sync(both);
  await laptop.start();
  await choose(desk, true);
  desk.backUp();
  await choose(desk, false);
  sync(both);
  await laptop.export(A);
  sync(both);
  await desk.restore();
  expect(desk.read(A).autoEdit?.isVoiced).toBe(false);
});
