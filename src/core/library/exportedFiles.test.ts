import { mkdirSync, renameSync, rmSync, statSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { ClipRecord } from "#model/clip.ts";
import { followExports } from "./exportedFiles.ts";
import { rawClip, temporaryFolder } from "./testing/clips.ts";

test("a clip is ready only while its exported file is there, or on a drive that is away", async () => {
  const folder = temporaryFolder(onTestFinished);
  const clips = new Map<string, ClipRecord>();
  const fileOf = (id: string) => join(folder, id, "exports", "clean.mp4");
  for (const id of ["kept", "moved", "replaced", "cut anew", "comes in parts", "linked", "emptied", "away"]) {
    const exportPath = fileOf(id);
    mkdirSync(dirname(exportPath), { recursive: true });
    writeFileSync(exportPath, "video");
    const vault = { directory: join(folder, id) } as ClipRecord["vault"];
    const fileTime = statSync(exportPath).mtimeMs;
    const lastExport = { outputPath: exportPath, fileBytes: 5, fileTime } as ClipRecord["lastExport"];
    clips.set(id, rawClip({ id, status: "ready", exportPath, vault, lastExport }));
  }
  const look = async () => {
    await followExports(
      { listClips: (isWanted) => [...clips.values()].filter(isWanted!), getClip: (id) => clips.get(id) },
      {
        stillOf: async ({ exportPath }) => `still of ${exportPath ?? "the recording"}`,
        apply: async (id, change) => clips.set(id, { ...clips.get(id)!, ...change(clips.get(id)!) }),
      },
    );
    return [...clips.values()].filter(({ status }) => status === "ready").map(({ id }) => id);
  };
  const elsewhere = join(folder, "sent.mp4");
  renameSync(fileOf("moved"), elsewhere);
  for (const id of ["replaced", "linked"]) rmSync(fileOf(id));
  rmSync(dirname(fileOf("emptied")), { recursive: true });
  rmSync(join(folder, "away"), { recursive: true });
  // A friend has put his own video in the one's place. The other one is copied by a program that first makes it as large.
  writeFileSync(fileOf("cut anew"), "longer video");
  const { mtimeMs } = statSync(fileOf("comes in parts"));
  utimesSync(fileOf("comes in parts"), new Date(), new Date(mtimeMs + 5_000));
  expect(await look()).toEqual(["kept", "away"]);
  const gone = { exportPath: undefined, exportNames: ["clean.mp4"], thumbnailPath: "still of the recording" };
  expect(clips.get("moved")).toMatchObject(gone);

  symlinkSync(elsewhere, fileOf("linked"));
  writeFileSync(fileOf("replaced"), "another video");
  expect(await look()).toEqual(["kept", "away"]);
  renameSync(elsewhere, fileOf("moved"));
  utimesSync(fileOf("comes in parts"), new Date(), new Date(mtimeMs));
  expect(await look()).toEqual(["kept", "moved", "comes in parts", "away"]);
  const back = { exportPath: fileOf("moved"), thumbnailPath: `still of ${fileOf("moved")}` };
  expect(clips.get("moved")).toMatchObject(back);
});
