/*
 * Checks how the layout store reads, repairs and writes its JSON file, using real files in a
 * temporary folder. Before a test runs, `path` is pointed at a fresh folder, and `load` optionally
 * writes a file there, then opens a new store on it. Calling `load` again without content stands
 * for a restart: the new store knows only what the previous one wrote. Expectations therefore
 * compare three things: the load report, the layouts in memory and the JSON on disk.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { builtInLayouts } from "#model/layouts/builtInLayouts.ts";
import { silentLogger } from "../../common/index.ts";
import { LayoutStore } from "../index.ts";
import { temporaryFolder } from "../testing/clips.ts";

const DESKTOP = "builtin-desktop-chart-focus";
const MOBILE = "builtin-mobile-vertical";
const SQUARE = "builtin-square-post";

let path: string;
beforeEach(() => {
  path = join(temporaryFolder(onTestFinished), "velmora-layouts.json");
});

/**
 * A string is written as it stands, so that broken JSON can be tested; other values are serialized
 * first. Without content the disk is left untouched, which is what makes a second call a restart.
 */
async function load(content?: unknown) {
  if (content !== undefined)
    writeFileSync(path, typeof content === "string" ? content : JSON.stringify(content));
  const store = new LayoutStore(path, { logger: silentLogger, retryDelayMilliseconds: 1 });
  return { store, report: await store.load() };
}

/**
 * It has no `updatedAt` and a date without a time, so tests can see what the store fills in or
 * normalizes.
 */
const mine = {
  id: "mine",
  name: "Mine",
  aspect: "square",
  background: "#fff",
  elements: [],
  createdAt: "2024-05-01",
};
const ids = (store: LayoutStore) => store.getLayouts().map(({ id }) => id);
const onDisk = () => JSON.parse(readFileSync(path, "utf8"));

test("a first start has the three starters and writes nothing", async () => {
  const { store, report } = await load();
  expect(report).toEqual({ status: "empty", layoutCount: 3 });
  expect(ids(store)).toEqual([DESKTOP, MOBILE, SQUARE]);
  expect(existsSync(path)).toBe(false);
});

// The columns are title, file content, expected ids in order, and the version reported as migrated
// from.
test.each([
  ["version 1 receives the square starter", { schemaVersion: 1, layouts: [mine] }, ["mine", SQUARE], 1],
  ["a version written as text counts as 1", { schemaVersion: "2", layouts: [mine] }, ["mine", SQUARE], 1],
  ["version 2 keeps deleted starters deleted", { schemaVersion: 2, layouts: [mine] }, ["mine"], undefined],
  ["a bare list is version 2", [mine], ["mine"], undefined],
  ["a later version is read by the same rules", { schemaVersion: 3, layouts: [mine] }, ["mine"], 3],
])("%s", async (_, content, expected, migratedFrom) => {
  const { store, report } = await load(content);
  expect(ids(store)).toEqual(expected);
  expect(report.migratedFrom).toBe(migratedFrom);
  // Only the rows that gained the square starter expect two ids. For them loading alone must
  // already have rewritten the file as version 2, with the starter behind the user's layout.
  if (expected.length > 1)
    expect(onDisk()).toMatchObject({ schemaVersion: 2, layouts: [{}, { id: SQUARE }] });
});

test("starters that were stored as they looked then look as they do now, unless the user has changed them", async () => {
  // Builds a stored starter that holds just the first of today's elements, with equal creation and
  // change times unless `fields` overrides them.
  const written = (id: string, fields: object) => {
    const [chart] = builtInLayouts().find((layout) => layout.id === id)!.elements;
    const time = "2026-01-01T00:00:00.000Z";
    return { ...mine, id, elements: [chart], createdAt: time, updatedAt: time, ...fields };
  };
  // One millisecond after creation still counts as an untouched design, so the elements are
  // renewed while the new name stays. The change in March below counts as the user's own, and that
  // layout must come back exactly as stored.
  const renamed = { name: "Shorts", updatedAt: "2026-01-01T00:00:00.001Z" };
  const changed = { updatedAt: "2026-03-01T00:00:00.000Z" };
  const layouts = [written(DESKTOP, {}), written(MOBILE, renamed), written(SQUARE, changed)];
  const { store } = await load({ schemaVersion: 2, layouts });
  const [desktop, mobile] = builtInLayouts();
  expect(store.getLayouts()).toEqual([{ ...desktop, name: "Mine" }, { ...mobile, ...renamed }, layouts[2]]);
});

test.each([
  ["{", "is not valid JSON"],
  ["null", "does not contain a Velmora layout list."],
  ['{"layouts": {}}', 'has no "layouts" array.'],
])("a file holding %s is moved aside", async (content, fault) => {
  const { store, report } = await load(content);
  expect(report).toMatchObject({ status: "recovered", layoutCount: 3 });
  expect(report.error).toContain(fault);
  expect(report.error).toContain(
    ` The file was preserved at ${report.quarantinePath}; no layouts were deleted.`,
  );
  // This change makes the store write a new file at `path`; the preserved copy must still hold the
  // original text afterwards.
  await store.deleteLayout(SQUARE);
  expect(readFileSync(report.quarantinePath!, "utf8")).toBe(content);
});

test("an unusable layout is preserved once and costs no other", async () => {
  const nameless = { id: "x", aspect: "wide" };
  const { store, report } = await load({ schemaVersion: 2, layouts: [nameless, mine] });
  expect(report).toMatchObject({ status: "loaded", layoutCount: 1, rejectedLayoutCount: 1 });
  expect(JSON.parse(readFileSync(report.rejectedLayoutPath!, "utf8"))).toEqual([nameless]);
  expect(ids(store)).toEqual(["mine"]);
  // A second start reports no rejected layout, so the first one must have taken the unusable entry
  // out of the file.
  expect((await load()).report).toEqual({ status: "loaded", layoutCount: 1 });
});

test("unusable layouts that cannot be preserved stay in the file", async () => {
  // With so long a name a temporary file can still be made beside it, but none for rejected layouts.
  path = join(dirname(path), `${"long".repeat(57)}.json`);
  const nameless = { id: "x" };
  const { store, report } = await load({ schemaVersion: 2, layouts: [nameless] });
  expect(report.error).toContain("Velmora could not preserve unreadable layouts: ");
  await store.saveLayout(mine);
  // The rejected entry has to survive a later save, written behind the valid layouts. No starter
  // comes first, because a version 2 file gets none added.
  expect(onDisk().layouts).toMatchObject([{ id: "mine" }, nameless]);
});

test("saving keeps a layout's place and first date, and a deleted one stays away", async () => {
  const { store } = await load();
  await store.saveLayout(mine);
  await store.saveLayout({ ...mine, name: "Renamed", createdAt: "2025-01-01" });
  await store.deleteLayout(DESKTOP);
  await store.deleteLayout("unknown");
  // With the desktop starter deleted, mobile and square come first and the saved layout is third.
  // Its date is still the first one given, read as midnight UTC, and not the 2025 date of the
  // second save.
  const [, , saved] = onDisk().layouts;
  expect(saved).toMatchObject({ name: "Renamed", createdAt: "2024-05-01T00:00:00.000Z" });
  const { store: next } = await load();
  expect(ids(next)).toEqual([MOBILE, SQUARE, "mine"]);
});

test("a design is as new as its own last change, and a deleted layout is known as such after a restart", async () => {
  const { store } = await load();
  const saved = async (layout: object) => {
    await store.saveLayout(layout);
    return store.getLayout("mine")!.updatedAt;
  };
  const monday = "2126-05-04T10:00:00.000Z";
  await store.saveLayout(mine, monday);
  // Saving an identical layout leaves its time alone. A rename then moves it by 1 ms and a new
  // background by 100 ms, so the time keeps rising although the local clock is far behind.
  expect(await saved(mine)).toBe(monday);
  expect(await saved({ ...mine, name: "Renamed" })).toBe("2126-05-04T10:00:00.001Z");
  // The other computer's clock is a century ahead.
  expect(await saved({ ...mine, name: "Renamed", background: "#000" })).toBe("2126-05-04T10:00:00.101Z");
  // A time passed in explicitly is taken even when it is older than the stored one. After that the
  // local clock is ahead again, and the next change gets the present time; precision -5 allows a
  // difference of under 50 seconds.
  await store.saveLayout(mine, "2020-05-04T10:00:00.000Z");
  expect(Date.parse(await saved({ ...mine, background: "#000" }))).toBeCloseTo(Date.now(), -5);

  await store.deleteLayout("mine");
  const { store: next } = await load();
  expect([next.wasDeleted("mine"), next.wasDeleted(MOBILE)]).toEqual([true, false]);
  await next.saveLayout(mine);
  // Saving under a deleted id lifts the mark of deletion.
  expect(next.wasDeleted("mine")).toBe(false);
});

test("a starter that one account deletes stays with the others, as they have designed it", async () => {
  const { store } = await load();
  // Saved before any account is named, this layout is expected in the lists of both accounts.
  await store.saveLayout(mine);
  await store.belongTo("trader");
  await store.saveLayout({ ...store.getLayout(MOBILE)!, background: "#222222" });
  await store.deleteLayout(SQUARE);
  await store.belongTo("partner");
  await store.deleteLayout(MOBILE);
  const { store: next } = await load();
  await next.belongTo("trader");
  // The partner's deletion of the mobile starter must not reach the trader, whose own background
  // survives the restart too. The square starter was deleted before the partner first appeared,
  // and neither list has it.
  expect(ids(next)).toEqual([DESKTOP, MOBILE, "mine"]);
  expect(next.getLayout(MOBILE)?.background).toBe("#222222");
  expect([next.wasDeleted(MOBILE), next.wasDeleted(SQUARE)]).toEqual([false, true]);
  await next.belongTo("partner");
  expect([next.wasDeleted(MOBILE), ids(next)]).toEqual([true, [DESKTOP, "mine"]]);
});

test("what cannot be saved is refused in a sentence", async () => {
  const { store } = await load();
  await expect(store.saveLayout({ ...mine, aspect: "wide" })).rejects.toThrow(
    "That layout could not be saved: it needs an id, a name and one of these aspects: desktop, mobile, square.",
  );
  // A directory with something in it, standing where the file belongs, makes the write fail.
  mkdirSync(join(path, "occupied"), { recursive: true });
  await expect(store.saveLayout(mine)).rejects.toThrow(
    `Velmora could not save that layout: Velmora could not write ${path}: `,
  );
  expect(ids(store)).not.toContain("mine");
  // The one entry is that directory itself, so the failed write left no temporary file behind.
  expect(readdirSync(dirname(path))).toHaveLength(1);
});

test("a change that could not be written is none: what was discarded then is exported in no video", async () => {
  const { store } = await load();
  await store.saveLayout(mine);
  // The first save created a file here, which has to go before a directory can take its name.
  rmSync(path);
  mkdirSync(join(path, "occupied"), { recursive: true });
  // Both changes are started before either is awaited, so the deletion is requested while the save
  // is still pending. Each must be rejected.
  const changes = [store.saveLayout({ ...mine, background: "#123456" }), store.deleteLayout("mine")];
  for (const change of changes) await expect(change).rejects.toThrow("could not write");
  expect(store.getLayout("mine")).toMatchObject({ background: "#fff" });
  rmSync(path, { recursive: true });
  // Once writing works again, saving another layout must not carry the two failed changes to disk
  // with it; the restart below shows the old background.
  await store.saveLayout({ ...mine, id: "next" });
  expect((await load()).store.getLayout("mine")).toMatchObject({ background: "#fff" });
});
