import { mkdirSync, renameSync, rmSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { ClipRecord } from "#model/clip.ts";
import { fileFacts, followExports, hasExportedFile } from "./exportedFiles.ts";
import { rawClip, temporaryFolder } from "./testing/clips.ts";

test("a clip is ready only while its exported file is there, or on a drive that is away", async () => {
  const folder = temporaryFolder(onTestFinished);
  const clips = new Map<string, ClipRecord>();
  const fileOf = (id: string) => join(folder, id, "exports", "clean.mp4");
  for (const id of ["kept", "moved", "replaced", "cut anew", "linked", "emptied", "away"]) {
    const exportPath = fileOf(id);
    mkdirSync(dirname(exportPath), { recursive: true });
    writeFileSync(exportPath, "video");
    const vault = { directory: join(folder, id) } as ClipRecord["vault"];
    const facts = await fileFacts(exportPath);
    const lastExport = { outputPath: exportPath, ...facts } as ClipRecord["lastExport"];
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
  // A friend has put his own video in its place.
  writeFileSync(fileOf("cut anew"), "longer video");
  expect(await look()).toEqual(["kept", "away"]);
  const gone = { exportPath: undefined, thumbnailPath: "still of the recording" };
  expect(clips.get("moved")).toMatchObject(gone);

  symlinkSync(elsewhere, fileOf("linked"));
  writeFileSync(fileOf("replaced"), "another video");
  expect(await look()).toEqual(["kept", "away"]);
  renameSync(elsewhere, fileOf("moved"));
  expect(await look()).toEqual(["kept", "moved", "away"]);
  const back = { exportPath: fileOf("moved"), thumbnailPath: `still of ${fileOf("moved")}` };
  expect(clips.get("moved")).toMatchObject(back);
});

test("an exported video is the clip's own whatever time it has, once all of it has come", async () => {
  const exportPath = join(temporaryFolder(onTestFinished), "clean.mp4");
  const video = Buffer.alloc(200_000, "video");
  writeFileSync(exportPath, video);
  const lastExport = { outputPath: exportPath, ...(await fileFacts(exportPath)) } as ClipRecord["lastExport"];
  const clip = rawClip({ id: "clip", status: "ready", exportPath, lastExport });
  // Some programs make the file as large as it will be, and then fill it.
  writeFileSync(exportPath, Buffer.concat([video.subarray(0, 150_000), Buffer.alloc(50_000)]));
  expect(await hasExportedFile(clip)).toBe(false);
  writeFileSync(exportPath, video);
  utimesSync(exportPath, 0, 0);
  expect(await hasExportedFile(clip)).toBe(true);
});
