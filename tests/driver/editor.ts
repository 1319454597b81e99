import type { ClipRecord, ClipUserEdit } from "#model/clip.ts";
import type { Rect } from "#model/geometry.ts";
import { clipName } from "#model/trades.ts";
import { ask } from "./bridge.ts";
import { skipGuides } from "./guides.ts";
import type { DrivenApplication, DrivenWindow, Spot } from "./index.ts";

/** The main window, past the welcome, the sign-in and the tours. */
export async function enterWorkspace(application: DrivenApplication): Promise<DrivenWindow> {
  const page = await application.window("Velmora");
  await skipGuides(page);
  await page.click("Continue without an account");
  await page.resize(1180, 780);
  return page;
}

/** From the workspace, or from the editor of another clip. */
export async function openInEditor(page: DrivenWindow, clip: ClipRecord): Promise<void> {
  if (await page.has({ role: "main", name: "Clip editor" }))
    await page.click({ role: "button", name: "Clip library" });
  await page.click({ role: "button", name: /^Clip library/ });
  await page.click({ role: "button", name: `Open the ${clipName(clip)} clip` });
  await page.waitForText("exports as");
}

export const storedClip = (page: DrivenWindow, { id }: Pick<ClipRecord, "id">): Promise<ClipRecord> =>
  ask(page, "readClip", id);

export const boxOf = (page: DrivenWindow, selector: string): Promise<Rect> =>
  page.evaluate(
    (wanted: string) => document.querySelector(wanted)!.getBoundingClientRect().toJSON(),
    selector,
  );

/** A place in an element, as fractions of its box. */
export async function spotIn(page: DrivenWindow, selector: string, across = 0.5, down = 0.5): Promise<Spot> {
  const { x, y, width, height } = await boxOf(page, selector);
  return { x: x + width * across, y: y + height * down };
}

export async function pressAt(page: DrivenWindow, selector: string, across?: number): Promise<void> {
  const spot = await spotIn(page, selector, across);
  await page.drag(spot, spot, 0);
}

/** Waits until the visible video stands at this second of its file. */
export const pictureAt = (page: DrivenWindow, seconds: number): Promise<unknown> =>
  page.waitFor(
    `the picture at ${seconds} s`,
    (wanted: number) => {
      const video = document.querySelector<HTMLVideoElement>(".ce-video[data-active=true]");
      return video && !video.seeking && video.readyState > 1 && Math.abs(video.currentTime - wanted) < 0.03;
    },
    seconds,
  );

/** Waits until the page says that the edit is saved, and reads it from the core. */
export async function savedEdit(page: DrivenWindow, clip: ClipRecord): Promise<ClipUserEdit> {
  await page.waitFor("the save", () => document.querySelector(".ce-save")?.textContent === "Saved");
  return (await storedClip(page, clip)).userEdit!;
}
