/*
 * Walks one clip through an export and what follows it, in the running application: a cut made
 * during the automatic export, an undo, a restart, and the loss of first the exported file and
 * then the recording. The steps build on each other, because both application runs share one home
 * folder and the later ones use the path recorded when the export became ready.
 */
import { mkdtempSync, renameSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { segment } from "#page/editor/testing/plannedClip.ts";
import { ask } from "../driver/bridge.ts";
import { editableClip, ffmpeg, writeLibrary } from "../driver/clips.ts";
import { enterWorkspace, openInEditor, savedEdit, storedClip } from "../driver/editor.ts";
import { startApplication, waitUntil } from "../driver/index.ts";

const button = (name: string | RegExp) => ({ role: "button", name });

test("a long automatic export gives way to the trader's, and the card says what the last video no longer shows", async ({
  onTestFinished,
}) => {
  const home = mkdtempSync(join(tmpdir(), "velmora-exported-"));
  onTestFinished(() => removeFolder(home));
  // The two segments total 30 s. Deleting the first leaves 2 s, which is how the two exports can
  // be told apart.
  const clip = editableClip(home, "ES1!", 30, [segment(0, 28), segment(28, 30)], {
    recordedSize: { width: 1280, height: 720 },
    awaitsExport: true,
  });
  // Noise takes long to encode.
  const noise = "color=gray:s=1280x720:r=30:d=30,noise=alls=90:allf=t";
  ffmpeg("-f", "lavfi", "-i", noise, "-preset", "ultrafast", "-pix_fmt", "yuv420p", clip.rawPath!);
  writeLibrary(home, [clip]);
  const open = async () => {
    const application = await startApplication({ home });
    // Finish hooks run in reverse order, so the application quits before its folder is removed,
    // even when an assertion fails.
    onTestFinished(async () => void (await application.quit()));
    return { application, page: await enterWorkspace(application) };
  };
  const { application, page } = await open();
  const status = async () => (await storedClip(page, clip)).status;
  await waitUntil("the automatic export", async () => (await status()) === "rendering");
  await openInEditor(page, clip);
  await page.waitForText("0:30.0 kept");
  await page.press("Delete");
  await page.waitForText("0:02.0 kept");
  await savedEdit(page, clip);
  await page.click(button("Export"));
  await page.click(button("Export clip"));
  await waitUntil("the trader's export", async () => (await status()) === "ready", 90_000);
  const exported = await storedClip(page, clip);
  // A precision of 0 accepts a difference below 0.5 s, so the 30 s video of the automatic export
  // would fail here.
  expect(exported.verified?.durationSeconds).toBeCloseTo(2, 0);

  // This brings the 28 s segment back, so the edit no longer matches the 2 s file. The restart
  // then shows that the notice outlives the process.
  await page.click(button("Undo"));
  await page.waitForText("Changed since its export");
  await savedEdit(page, clip);
  await application.quit();
  const { page: next } = await open();
  await next.click(button(/^Clip library/));
  await next.waitForText("Changed since its export");

  // Moved, not deleted, because the same file must return to its path below.
  renameSync(exported.exportPath!, join(home, "sent.mp4"));
  // The disk is not looked at again within seconds.
  const cardSays = (text: string) =>
    waitUntil(`the card to say "${text}"`, () =>
      next.evaluate<boolean>(`["blur", "focus"].forEach((type) => dispatchEvent(new Event(type)));
        document.body.innerText.includes(${JSON.stringify(text)})`),
    );
  await cardSays("Exported file is gone");
  expect((await ask(next, "previewExportPlan", clip.id)).fileName).toContain("-clean-2-");

  renameSync(join(home, "sent.mp4"), exported.exportPath!);
  await cardSays("Changed since its export");

  // The exported file must be back in place by now, since it is what the stage has to play once
  // the recording is gone.
  rmSync(clip.rawPath!);
  await openInEditor(next, clip);
  await next.waitFor("the exported video on the stage", () =>
    document.querySelector<HTMLVideoElement>(".ce-video[data-active=true]")?.src.includes("exports"),
  );
});
