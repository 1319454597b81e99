/*
 * Checks that clips survive what users do to their folders while the application is closed. The
 * first test records a real clip from a simulated chart, carries its folders from one home to the
 * next and tries each time whether it still plays and exports, then brings it back from the trash.
 * The second deletes a clip and quits at once, with and without a usable trash. Folders are moved
 * only between a quit and the next start, and `home` names the place that the next start uses.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, renameSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { segment } from "#page/editor/testing/plannedClip.ts";
import { ask } from "./driver/bridge.ts";
import { clipFolder, editableClip, writeLibrary } from "./driver/clips.ts";
import { type DrivenWindow, startApplication, waitUntil } from "./driver/index.ts";
import { CHART, recordedSeconds, simulatedChart } from "./driver/simulatedChart.ts";

/** Moves what lies at `path` in one home into the other. */
function move(path: string, from: string, to: string): void {
  // A rename needs the parent of its target: for `Videos/Velmora/Clips` this makes
  // `Videos/Velmora` in the new home. For `.` the parent is the temporary folder, which is there
  // already, and the whole home is renamed.
  mkdirSync(dirname(join(to, path)), { recursive: true });
  renameSync(join(from, path), join(to, path));
}

test("recorded clips play and export wherever their folders have moved, and come back when they are put back", async () => {
  const computer = mkdtempSync(join(tmpdir(), "velmora-moved-"));
  onTestFinished(() => removeFolder(computer));
  // Changes with each move. The helpers below read it when they are called, so they follow along.
  let home = join(computer, "me");

  async function open() {
    const application = await startApplication({
      home,
      environment: simulatedChart(home, "win32", { steps: [{ at: 1, do: "trade", quantity: 1 }] }),
    });
    // Also covers a test that fails before its own quit. Vitest runs these hooks in reverse order,
    // so the application ends before its folder is removed.
    onTestFinished(async () => void (await application.quit()));
    return { application, page: await application.window("Velmora") };
  }
  const clipsOf = async (page: DrivenWindow) => (await ask(page, "bootstrap")).clips;
  async function recordTrade(page: DrivenWindow): Promise<void> {
    // The count from before, so that the wait below can tell the new clip from those already
    // listed.
    const { length } = await clipsOf(page);
    await ask(page, "startCapture", { source: CHART, settings: { postRollSeconds: 1, segmentSeconds: 2 } });
    await waitUntil("two seconds of the trade", () => recordedSeconds(home) > 5, 100_000);
    await ask(page, "stopCapture");
    // A clip without segments does not count yet, so the wait goes on until the new one has
    // footage.
    const isThere = async () =>
      (await clipsOf(page)).filter(({ segments }) => segments.length > 0).length > length;
    await waitUntil("the clip", isThere, 100_000);
  }
  // Has the preview and a fresh export made for each clip, rather than only checking that the
  // clips are listed.
  async function expectWhole(page: DrivenWindow): Promise<void> {
    for (const { id } of await clipsOf(page)) {
      const { rawPath, thumbnailPath } = await ask(page, "ensureClipPreview", id);
      const { exportPath } = await ask(page, "renderClip", id, "clean");
      expect([rawPath, thumbnailPath, exportPath].map((path) => existsSync(path!))).toEqual([
        true,
        true,
        true,
      ]);
      // The files must lie in the present home. A path that still led to an earlier place would
      // fail here even if a file existed there.
      expect([rawPath, exportPath].every((path) => path!.startsWith(home))).toBe(true);
    }
  }

  mkdirSync(home);
  const first = await open();
  // Exports should come only from `renderClip` in `expectWhole`.
  await ask(first.page, "updateSettings", { autoExportEnabled: false });
  await recordTrade(first.page);
  await first.application.quit();

  // The moves build on each other: each starts from the home that the one before has left. In the
  // last two `user-data` goes along, and whatever else the old home holds stays behind.
  const moves = [
    ["a renamed home", ["."]],
    ["a moved Videos folder", ["user-data", "Videos"]],
    ["a moved Clips folder", ["user-data", "Videos/Velmora/Clips"]],
  ] as const;
  for (const [name, folders] of moves) {
    // Kept before `home` is set anew, as `move` needs both places.
    const before = home;
    home = join(computer, name);
    for (const folder of folders) move(folder, before, home);
    const { application, page } = await open();
    expect(await clipsOf(page), name).toHaveLength(1);
    await expectWhole(page);
    await application.quit();
  }

  const last = await open();
  const [clip] = await clipsOf(last.page);
  // A change made after the recording, by which the clip can later be seen to have come back with
  // its latest state.
  await ask(last.page, "setClipSymbol", clip!.id, "MES");
  expect(await ask(last.page, "deleteClip", clip!.id)).toBe(true);
  await last.application.quit();
  const trash = join(home, "data/Trash/files");
  // Put back under a different folder name, so the clip has to be found again without relying on
  // the name its folder had.
  renameSync(join(trash, readdirSync(trash)[0]!), join(home, "Videos/Velmora/Clips/from the trash"));
  const { page } = await open();
  expect(await clipsOf(page)).toMatchObject([{ id: clip!.id, symbol: "MES" }]);
  // A new recording must join the clip that was restored, not replace it: one becomes two.
  await recordTrade(page);
  expect(await clipsOf(page)).toHaveLength(2);
  await expectWhole(page);
});

test.each([
  ["into the trash", true],
  ["where there is none", false],
])(
  "a clip that is deleted right before a quit, %s, stays deleted until its folder is put back",
  async (_, hasTrash) => {
    const home = mkdtempSync(join(tmpdir(), "velmora-deleted-"));
    onTestFinished(() => removeFolder(home));
    const clip = editableClip(home, "ES1!", 30, [segment(0, 30)]);
    const folder = clipFolder(home, clip.id);
    // Not a real video, which is enough because this test does not play or export it.
    writeFileSync(clip.rawPath!, "video");
    // The clip is described both in its own folder and in the library, so a deletion has to hold
    // against both. The copy in the folder is also what travels through the trash.
    writeFileSync(join(folder, "clip.json"), JSON.stringify({ clip }));
    writeLibrary(home, [clip]);
    const trash = join(home, "data/Trash");
    mkdirSync(join(home, "data"));
    // A plain file where the trash folder would be, so that nothing can be put inside it.
    if (!hasTrash) writeFileSync(trash, "");

    async function open() {
      const application = await startApplication({ home });
      onTestFinished(async () => void (await application.quit()));
      const page = await application.window("Velmora");
      return { application, page, clips: (await ask(page, "bootstrap")).clips.map(({ id }) => id) };
    }
    const first = await open();
    expect(first.clips).toEqual([clip.id]);
    // Deliberately not awaited: the quit follows while the deletion may still be under way. The
    // quit can also cut off the answer, so a rejection is swallowed.
    ask(first.page, "deleteClip", clip.id).catch(() => {});
    await first.application.quit();
    const second = await open();
    // The clip must be gone from the list at the very start, before the wait below has seen its
    // files disappear.
    expect(second.clips).toEqual([]);
    // The folder may go by either name while it is being deleted, so both must be gone.
    await waitUntil("the end of the deletion", () => !existsSync(folder) && !existsSync(`${folder}.deleted`));
    await second.application.quit();
    // Without a trash there is nothing that could be put back.
    if (!hasTrash) return;
    renameSync(join(trash, "files", readdirSync(join(trash, "files"))[0]!), folder);
    expect((await open()).clips).toEqual([clip.id]);
  },
);
