/*
 * These tests run `serveMedia` on real files and links in two temporary folders that lie side by
 * side, one allowed and one private. Most requests go through `ask`, which builds the address,
 * allows the first folder alone and reads the body to its end. The paused player is tested on the
 * raw stream instead, because there it matters when each piece is read. The last table gives
 * `parseByteRange` its headers directly.
 */
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdir, mkdtemp, readdir, readlink, rename, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { buffer, text } from "node:stream/consumers";
import { afterAll, beforeAll, expect, test } from "vitest";
import { mediaRootsOf, parseByteRange, serveMedia } from "./mediaScheme.ts";

let root: string;
let outside: string;
beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), "velmora-media-"));
  outside = await mkdtemp(join(tmpdir(), "velmora-private-"));
  // Ten digits a hundred times make 1000 bytes, the size on which the ranges below count. The
  // blank and the plus sign must survive the encoding of the address, and the capital extension
  // must still give a video type.
  await writeFile(join(root, "a clip + 1.MP4"), "0123456789".repeat(100));
  await writeFile(join(root, "empty"), "");
  await mkdir(join(root, "folder"));
  await writeFile(join(outside, "secret.png"), "secret");
  await symlink(join(outside, "secret.png"), join(root, "escape.png"));
  await symlink(join(root, "a clip + 1.MP4"), join(root, "alias.webm"));
});
afterAll(() => Promise.all([root, outside].map((folder) => rm(folder, { recursive: true, force: true }))));

async function ask(path: string, range?: string) {
  const url = `velmora-media://clip/?path=${encodeURIComponent(path)}`;
  const answer = await serveMedia({ url, headers: range ? { range } : {} }, () => [root]);
  const body = typeof answer.body === "string" ? answer.body : await text(answer.body);
  return { ...answer, body };
}

test("a part of a video arrives as the player asked for it", async () => {
  const answer = await ask(join(root, "a clip + 1.MP4"), "bytes=-200");
  expect(answer.status).toBe(206);
  expect(answer.headers).toMatchObject({
    "content-type": "video/mp4",
    "content-range": "bytes 800-999/1000",
    "content-length": "200",
  });
  expect(answer.body).toHaveLength(200);
});

test("a whole file, an empty one and a link within the allowed folders are served", async () => {
  expect(await ask(join(root, "a clip + 1.MP4"))).toMatchObject({ status: 200 });
  // With size 0 the range would start at 0 and end at -1, so it counts as none and the answer is
  // 200 instead of 206.
  expect(await ask(join(root, "empty"), "bytes=0-")).toMatchObject({
    status: 200,
    headers: { "content-length": "0" },
  });
  expect((await ask(join(root, "alias.webm"))).body).toHaveLength(1000);
});

test("a clip plays when only the Clips folder is a link to another drive", async () => {
  const [videos, drive] = [join(root, "Videos"), join(outside, "Clips")];
  await mkdir(join(videos, "Velmora"), { recursive: true });
  await mkdir(drive);
  await writeFile(join(drive, "a.mp4"), "video");
  await symlink(drive, join(videos, "Velmora", "Clips"));
  // Videos/Velmora really lies under `root`, but the clip's real path lies in `outside`. It is
  // served because the Clips folder is a root of its own, whose link is followed too.
  const roots = mediaRootsOf({ folder: () => videos }, () => []);
  const url = `velmora-media://clip/?path=${encodeURIComponent(join(videos, "Velmora", "Clips", "a.mp4"))}`;
  expect(await serveMedia({ url, headers: {} }, roots)).toMatchObject({ status: 200 });
});

test("a paused player holds no file open, and never gets the rest of another one", async () => {
  const path = join(root, "long.mp4");
  const film = randomBytes(3_000_000);
  await writeFile(path, film);
  const pause = async () => {
    const url = `velmora-media://clip/?path=${encodeURIComponent(path)}`;
    // The film is longer than five pieces of 512 KiB, so after the first one most of it is still
    // unread.
    const body = (await serveMedia({ url, headers: { range: "bytes=7-" } }, () => [root])).body as Readable;
    await once(body, "readable");
    return body;
  };
  const openFiles = async () =>
    Promise.all((await readdir("/dev/fd")).map((name) => readlink(`/dev/fd/${name}`).catch(() => "")));

  const [resumed, outdated] = [await pause(), await pause()];
  await expect.poll(openFiles).not.toContain(path);
  expect(film.subarray(7).equals(await buffer(resumed))).toBe(true);
  // The new film has the same length, so its size cannot give it away. The rename puts another
  // inode at the path, and the next piece read for `outdated` fails on that.
  await writeFile(`${path}.new`, randomBytes(film.length));
  await rename(`${path}.new`, path);
  await expect(buffer(outdated)).rejects.toThrow("replaced");
});

test.each([
  ["a link that leaves the allowed folders", () => join(root, "escape.png")],
  ["a path that climbs out", () => `${root}/../${outside.split("/").at(-1)}/secret.png`],
  ["a folder beside the root whose name begins alike", () => `${root}-more/file.png`],
  ["a folder", () => join(root, "folder")],
  ["a missing file", () => join(root, "none.mp4")],
  ["nothing", () => ""],
])("%s is not found", async (_, path) => {
  expect(await ask(path())).toMatchObject({ status: 404, body: "Not found" });
});

// A suffix longer than the file starts at max(0, 1000 - 5000) = 0, and an end of 5000 is cut to
// 999. Where undefined is expected, `serveMedia` sends the whole file.
test.each([
  ["bytes=0-", { start: 0, end: 999 }],
  ["bytes=-5000", { start: 0, end: 999 }],
  ["bytes=500-5000", { start: 500, end: 999 }],
  ["bytes=1000-", undefined],
  ["bytes=7-3", undefined],
  ["bytes=-0", undefined],
  ["bytes=-", undefined],
  ["bytes=0-10,20-30", undefined],
  [undefined, undefined],
])("the range %j of 1000 bytes", (header, range) => expect(parseByteRange(header, 1000)).toEqual(range));
