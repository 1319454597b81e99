import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { ClipRecord } from "#model/clip.ts";
import { forgetLostExports } from "./lostExports.ts";
import { rawClip, temporaryFolder } from "./testing/clips.ts";

test("a clip whose exported file was deleted by hand is no longer ready, but one whose drive is away is", async () => {
  const folder = temporaryFolder(onTestFinished);
  const clips = ["kept", "deleted", "away"].map((id): ClipRecord => {
    const exportPath = join(folder, id, "clean.mp4");
    mkdirSync(dirname(exportPath));
    writeFileSync(exportPath, "video");
    return rawClip({ id, status: "ready", exportPath, lastExport: { outputPath: exportPath } as never });
  });
  rmSync(clips[1]!.exportPath!);
  rmSync(join(folder, "away"), { recursive: true });
  const changed: object[] = [];
  await forgetLostExports(
    { listClips: () => clips, getClip: (id) => clips.find((clip) => clip.id === id) },
    {
      stillOf: async ({ exportPath }) => `still of ${exportPath ?? "the recording"}`,
      apply: async (id, change) => changed.push({ id, ...change(clips.find((clip) => clip.id === id)!) }),
    },
  );
  expect(changed).toEqual([
    {
      id: "deleted",
      status: "raw",
      exportPath: undefined,
      lastExport: undefined,
      exportNames: ["clean.mp4"],
      thumbnailPath: "still of the recording",
    },
  ]);
});
