import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { ClipRecord } from "#model/clip.ts";
import { forgetLostExports } from "./lostExports.ts";
import { rawClip, temporaryFolder } from "./testing/clips.ts";

test("a clip whose exported file was deleted by hand, alone or with its folder, is no longer ready, but one whose drive is away is", async () => {
  const folder = temporaryFolder(onTestFinished);
  const clips = ["kept", "deleted", "emptied", "away"].map((id): ClipRecord => {
    const directory = join(folder, id);
    const exportPath = join(directory, "exports", "clean.mp4");
    mkdirSync(dirname(exportPath), { recursive: true });
    writeFileSync(exportPath, "video");
    const vault = { directory } as ClipRecord["vault"];
    return rawClip({
      id,
      status: "ready",
      exportPath,
      vault,
      lastExport: { outputPath: exportPath } as never,
    });
  });
  rmSync(clips[1]!.exportPath!);
  rmSync(join(folder, "emptied", "exports"), { recursive: true });
  rmSync(join(folder, "away"), { recursive: true });
  const changed: object[] = [];
  await forgetLostExports(
    { listClips: () => clips, getClip: (id) => clips.find((clip) => clip.id === id) },
    {
      stillOf: async ({ exportPath }) => `still of ${exportPath ?? "the recording"}`,
      apply: async (id, change) => changed.push({ id, ...change(clips.find((clip) => clip.id === id)!) }),
    },
  );
  const lost = {
    status: "raw",
    exportPath: undefined,
    lastExport: undefined,
    exportNames: ["clean.mp4"],
    thumbnailPath: "still of the recording",
  };
  expect(changed).toEqual([
    { id: "deleted", ...lost },
    { id: "emptied", ...lost },
  ]);
});
