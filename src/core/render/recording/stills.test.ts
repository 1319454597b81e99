import { mkdirSync, readdirSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { markOfClip } from "#core/common/index.ts";
import { temporaryFolder } from "#core/library/testing/clips.ts";
import { buildExportFileName } from "#model/exporting/exportName.ts";
import { RenderService } from "../renderService.ts";

test("stills that no clip shows go, but none of this run and no picture of the user's own", async () => {
  const thumbnailRoot = join(temporaryFolder(onTestFinished), "Thumbnails");
  mkdirSync(thumbnailRoot);
  const stillOfExport = (symbol: string) =>
    buildExportFileName({
      symbol,
      closedAt: "2026-03-02T14:31:00.000Z",
      variant: "clean",
      resolution: { applied: 1080, width: 1920, height: 1080 },
    }).replace(".mp4", ".jpg");
  const spare = [`clip-${markOfClip("deleted")}.jpg`, stillOfExport("ES1!"), ".still-1-2.tmp.jpg"];
  const shown = [`clip-${markOfClip("shown")}.jpg`, stillOfExport("NQ1!")];
  const own = ["holiday.jpg", "2026-03-02.jpg"];
  for (const name of [...spare, ...shown, ...own]) {
    writeFileSync(join(thumbnailRoot, name), "picture");
    utimesSync(join(thumbnailRoot, name), 1, 1);
  }
  const made = `clip-${markOfClip("just recorded")}.jpg`;
  writeFileSync(join(thumbnailRoot, made), "picture");

  // The pictures folder has been moved since.
  const paths = shown.map((name) => join("/elsewhere", name));
  await new RenderService({ thumbnailRoot }).removeSpareStills([undefined, ...paths]);
  expect(readdirSync(thumbnailRoot).sort()).toEqual([...shown, ...own, made].sort());
});
