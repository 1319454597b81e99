import {
  existsSync,
  mkdirSync,
  type PathLike,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  type StatsFs,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { rename, rm, statfs } from "node:fs/promises";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import type { ClipRecord } from "#model/clip.ts";
import { silentLogger } from "../common/index.ts";
import { uniqueName } from "./clipFiles.ts";
import { folderNameFor } from "./clipFolder.ts";
import { ClipVault } from "./index.ts";
import { rawClip, temporaryFolder } from "./testing/clips.ts";

vi.mock("node:fs/promises", { spy: true });

let folder: string;
let cache: string;
let vault: ClipVault;

beforeEach(() => {
  folder = temporaryFolder(onTestFinished);
  cache = join(folder, "cache");
  mkdirSync(join(cache, "later"), { recursive: true });
  vault = new ClipVault(join(folder, "Clips"), { logger: silentLogger });
});

/** A clip whose fragments share one initialisation segment; each file holds its own name. */
function recorded(...names: string[]): ClipRecord {
  const segments = names.map((name, index) => ({
    path: write(name),
    initializationPath: write("init.mp4"),
    startedAt: index,
    endedAt: index + 1,
    durationSeconds: 1,
  }));
  return rawClip({ id: "a", segments });
}

function write(name: string): string {
  const path = join(cache, name);
  if (!existsSync(path)) writeFileSync(path, name);
  return path;
}

const vaultOf = (id: string) => ({
  directory: vault.directoryFor(id),
  adoptedAt: "2026",
  fileCount: 0,
  sourceBytes: 0,
  cameraCopied: false,
});
const inSource = () => readdirSync(join(vault.directoryFor("a"), "source")).sort();
const contents = (clip: ClipRecord) => clip.segments.map(({ path }) => readFileSync(path, "utf8"));

test.each([
  ["../x", "_x"],
  ["...", "unnamed-clip"],
  ["clip session/1", "clip_session_1"],
  ["94792a7a-8688-576e-956a-be1455d57c79", "94792a7a-8688-576e-956a-be1455d57c79"],
  ["x".repeat(200), "x".repeat(180)],
])("the folder of %s", (id, name) => {
  expect(folderNameFor(id)).toBe(name);
});

test("a taken file name gets a number before its extension", () => {
  const taken = new Set(["seg.m4s", ".hidden"]);
  expect(["seg.m4s", "seg.m4s", ".hidden"].map((name) => uniqueName(name, taken))).toEqual([
    "seg-2.m4s",
    "seg-3.m4s",
    ".hidden-2",
  ]);
});

describe("adoption", () => {
  test("copies each file once, tells equal names apart and describes the clip", async () => {
    const clip = { ...recorded("1.m4s", "later/1.m4s"), webcamPath: write("camera.webm") };
    const { clip: adopted, report } = await vault.adopt(clip);
    expect(contents(adopted)).toEqual(["1.m4s", "later/1.m4s"]);
    expect(inSource()).toEqual(["1-2.m4s", "1.m4s", "init.mp4"]);
    expect(adopted.vault).toMatchObject({ fileCount: 3, sourceBytes: 24, cameraCopied: true });
    expect(adopted.webcamPath).toBe(join(vault.directoryFor("a"), "camera", "camera.webm"));
    expect(report).toBe(
      `Copied 3 file(s) covering 2 fragment(s), 0.0 MB and its camera recording, into ${vault.directoryFor("a")}. ` +
        "The originals were left untouched.",
    );
    const sidecar = JSON.parse(readFileSync(join(vault.directoryFor("a"), "clip.json"), "utf8"));
    expect(sidecar).toMatchObject({ schemaVersion: 1, clip: adopted });
    expect(await vault.adopt(adopted)).toEqual({ clip: adopted, adopted: false });
  });

  test("writes over nothing behind a link that lies in the clip's folder", async () => {
    const elsewhere = join(folder, "elsewhere");
    mkdirSync(elsewhere);
    mkdirSync(vault.directoryFor("a"), { recursive: true });
    const clip = { ...recorded("1.m4s"), webcamPath: write("camera.webm") };
    for (const name of ["1.m4s", "init.mp4", "camera.webm"]) writeFileSync(join(elsewhere, name), "mine");
    symlinkSync(elsewhere, join(vault.directoryFor("a"), "camera"));
    const { clip: adopted } = await vault.adopt(clip);
    expect(adopted.webcamPath).toBe(clip.webcamPath);
    expect(adopted.vault!.warnings).toMatchObject([expect.stringContaining("is a link to another place")]);

    rmSync(join(vault.directoryFor("a"), "source"), { recursive: true });
    symlinkSync(elsewhere, join(vault.directoryFor("a"), "source"));
    await expect(vault.adopt(clip)).rejects.toThrow("is a link to another place");
    expect(readdirSync(elsewhere).map((name) => readFileSync(join(elsewhere, name), "utf8"))).toEqual([
      "mine",
      "mine",
      "mine",
    ]);
  });

  test("takes only its own part of a session's camera recording, also when that fails at first", async () => {
    const clip = {
      ...recorded("1.m4s", "2.m4s"),
      webcamPath: write("camera.webm"),
      webcamOffsetSeconds: -60.5,
    };
    const copyCamera = vi.fn(async (_recording: string, part: string) => {
      writeFileSync(part, "part");
      return 58.25;
    });
    const cutting = new ClipVault(vault.root(), { logger: silentLogger, copyCamera });
    const { clip: adopted } = await cutting.adopt(clip);
    expect(copyCamera).toHaveBeenCalledWith(clip.webcamPath, expect.any(String), 60.5, 62.5);
    expect(adopted.webcamOffsetSeconds).toBe(-2.25);
    expect(readFileSync(adopted.webcamPath!, "utf8")).toBe("part");

    copyCamera.mockImplementationOnce(async (_recording, part) => {
      writeFileSync(part, "pa");
      throw new Error("The disk is full");
    });
    const { clip: without } = await cutting.adopt({ ...clip, id: "b" });
    expect(without).toMatchObject({ webcamPath: clip.webcamPath, webcamOffsetSeconds: -60.5 });
    expect(without.vault).toMatchObject({
      cameraCopied: false,
      warnings: [expect.stringContaining("so the clip still points at the original: The disk is full")],
    });
    expect(readdirSync(join(vault.directoryFor("b"), "camera"))).toEqual([]);
    const { clip: whole } = await cutting.adopt(without);
    expect(readFileSync(whole.webcamPath!, "utf8")).toBe("part");
  });

  test("a fragment that is gone keeps its path and is tried again later", async () => {
    const clip = recorded("1.m4s", "2.m4s");
    rmSync(join(cache, "2.m4s"));
    const { clip: partly, report } = await vault.adopt(clip);
    expect(partly.segments[1]?.path).toBe(join(cache, "2.m4s"));
    expect(partly.vault?.warnings).toEqual([
      expect.stringContaining(`Velmora could not find ${join(cache, "2.m4s")}, so nothing was copied`),
    ]);
    expect(report).toMatch(/ 1 file\(s\) could not be copied and still point at their original location\.$/);
    expect(await vault.adopt(partly)).toEqual({ clip: partly, adopted: false });

    write("2.m4s");
    const { clip: whole, report: second } = await vault.adopt(partly);
    expect(contents(whole)).toEqual(["1.m4s", "2.m4s"]);
    expect(second).toContain(" 2 file(s) were already in the folder and were left as they are.");
  });

  test("that a quit has cut off leaves no second copy of the footage", async () => {
    const clip = recorded("1.m4s", "2.m4s", "later/1.m4s");
    await vault.adopt(clip);
    truncateSync(join(vault.directoryFor("a"), "source", "2.m4s"), 3);
    const { clip: adopted } = await vault.adopt(clip);
    expect(contents(adopted)).toEqual(["1.m4s", "2.m4s", "later/1.m4s"]);
    expect(inSource()).toEqual(["1-2.m4s", "1.m4s", "2.m4s", "init.mp4"]);
  });

  test("a clip deleted while it is copied stays deleted", async () => {
    const clip = recorded("1.m4s", "2.m4s");
    const firstCopy = join(vault.directoryFor("a"), "source", "1.m4s");
    let removal: ReturnType<ClipVault["remove"]> | undefined;
    const busy = new ClipVault(vault.root(), {
      isDeleted: (id) => {
        if (existsSync(firstCopy)) removal ??= busy.remove(id);
        return removal !== undefined;
      },
    });
    expect(await busy.adopt(clip)).toEqual({ clip, adopted: false });
    expect(existsSync(join(vault.directoryFor("a"), "source", "2.m4s"))).toBe(false);
    expect(await removal).toMatchObject({ removed: true });
    const { clip: adopted } = await busy.adopt(clip);
    await busy.writeSidecar({ ...adopted, vault: vaultOf(adopted.id) });
    expect(existsSync(vault.directoryFor("a"))).toBe(false);
  });

  test("a nearly full disk keeps its room: the clip shares the footage until the cache lets go of it", async () => {
    vi.mocked(statfs).mockImplementation(async () => ({ bavail: 2 ** 20, bsize: 2 ** 10 }) as StatsFs);
    onTestFinished(() => void vi.mocked(statfs).mockReset());
    const { clip } = await vault.adopt(recorded("1.m4s"));
    expect(statSync(clip.segments[0]!.path).nlink).toBe(2);
    expect(vault.isAdopted(clip)).toBe(true);
    rmSync(cache, { recursive: true });
    expect(contents(clip)).toEqual(["1.m4s"]);
  });

  test("a clip whose drive is away waits for it, and gets no other folder", async () => {
    const directory = join(folder, "drive", "a");
    const clip = { ...recorded("1.m4s"), vault: { ...vaultOf("a"), directory } };
    expect(await vault.adopt(clip)).toEqual({ clip, adopted: false });
    expect(existsSync(vault.directoryFor("a"))).toBe(false);
  });

  test("a failed second copy leaves the camera snapshot that is there", async () => {
    const directory = vault.directoryFor("a");
    const camera = write("camera.webm");
    const bring = (webcamPath: string) => vault.bringCamera(directory, rawClip({ id: "a", webcamPath }));
    const { path } = await bring(camera);
    expect(await bring(path)).toMatchObject({ path, copied: true, alreadyPresent: true });
    rmSync(camera);
    const missing = await bring(camera);
    expect(missing).toMatchObject({ path: camera, copied: false });
    expect(missing.warning).toContain("so the clip still points at the original");
    expect(readFileSync(path, "utf8")).toBe("camera.webm");
  });
});

describe("deleting", () => {
  test("is not over while the folder cannot go, nor while its drive may be away", async () => {
    const left: string[] = [];
    const telling = new ClipVault(vault.root(), { hasLeft: async (id) => void left.push(id) });
    await telling.adopt(recorded("1.m4s"));
    vi.mocked(rm).mockRejectedValueOnce(new Error("A player has it open"));
    expect(await telling.remove("a")).toMatchObject({ removed: false, error: "A player has it open" });
    expect(readdirSync(telling.directoryFor("a")).sort()).toEqual(["clip.json", "source"]);
    await telling.remove("never seen here");
    expect(left).toEqual([]);
    await telling.remove("without footage", { hadFolder: false });
    await telling.remove("a");
    expect(left).toEqual(["without footage", "a"]);
  });

  test("takes the whole folder and says what it held", async () => {
    await vault.adopt(recorded("1.m4s"));
    truncateSync(join(vault.directoryFor("a"), "clip.json"), 0);
    const directory = vault.directoryFor("a");
    expect(await vault.remove("a")).toEqual({ removed: true, leftTo: "nowhere", directory, bytes: 13 });
    expect(await vault.remove("a")).toEqual({ removed: false, directory, bytes: 0 });
    expect(existsSync(join(cache, "1.m4s"))).toBe(true);
  });

  test("takes a download to the drive that the Clips folder is a link to", async () => {
    const [drive, download] = [join(folder, "drive"), join(folder, "download")];
    for (const each of [join(drive, "Clips"), download]) mkdirSync(each, { recursive: true });
    symlinkSync(join(drive, "Clips"), vault.root());
    writeFileSync(join(download, "raw.mp4"), "footage");
    const isOnDrive = (path: PathLike) => realpathSync(dirname(String(path))).startsWith(drive);
    vi.mocked(rename).mockImplementation(async (from, to) => {
      if (isOnDrive(from) !== isOnDrive(to))
        throw Object.assign(new Error("Another drive"), { code: "EXDEV" });
      renameSync(from, to);
    });
    onTestFinished(() => void vi.mocked(rename).mockReset());
    const clip = rawClip({ id: "a", rawPath: join(download, "raw.mp4") });
    expect(await vault.removeDownload(clip, download)).toMatchObject({ removed: true });
    expect(readdirSync(folder).sort()).toEqual([".clip-folders", "Clips", "cache", "drive"]);
    expect(readdirSync(drive)).toEqual(["Clips"]);
  });

  test("deletes what cannot go to the trash", async () => {
    const moveToTrash = vi.fn(async () => Promise.reject(new Error("This drive has no trash.")));
    const onDrive = new ClipVault(vault.root(), { moveToTrash });
    await onDrive.adopt(recorded("1.m4s"));
    expect(await onDrive.remove("a")).toMatchObject({ removed: true, leftTo: "nowhere" });
    expect(readdirSync(vault.root())).toEqual([]);
  });

  test("deletes nothing for good while a program has it open, and only waits for it", async () => {
    const trash = join(folder, "trash");
    const moveToTrash = vi.fn(async (path: string) => renameSync(path, trash));
    const onDrive = new ClipVault(vault.root(), { moveToTrash });
    await onDrive.adopt(recorded("1.m4s"));
    moveToTrash.mockRejectedValue(new Error("It is in use."));
    vi.mocked(rename).mockRejectedValueOnce(new Error("It is in use."));
    expect(await onDrive.remove("a")).toMatchObject({ removed: false, error: "It is in use." });
    expect(inSource()).toEqual(["1.m4s", "init.mp4"]);

    // Windows has the renaming wait until the program has closed it.
    vi.mocked(rename).mockImplementationOnce(async (from, to) => {
      moveToTrash.mockImplementation(async (path) => renameSync(path, trash));
      renameSync(from, to);
    });
    expect(await onDrive.remove("a")).toMatchObject({ removed: true, leftTo: "trash" });
    expect(readdirSync(trash)).toContain("source");
  });
});
