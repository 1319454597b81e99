import type { Stats } from "node:fs";
import { open, realpath, stat } from "node:fs/promises";
import { join, resolve } from "node:path";
import { Readable } from "node:stream";
import { isInside } from "#core/common/index.ts";
import { defaultClipsRoot } from "#core/library/index.ts";
import type { MediaRequest, MediaResponse, Shell } from "#desktop/shell.ts";

/**
 * Local pictures and videos reach the page as `velmora-media://clip/?path=<file>`. Only regular files under the
 * allowed folders are served, also after their symbolic links are followed; everything else is "Not found".
 */
export const MEDIA_SCHEME = "velmora-media";

const CONTENT_TYPES: Record<string, string> = {
  mp4: "video/mp4",
  m4v: "video/mp4",
  mov: "video/quicktime",
  webm: "video/webm",
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
};

const PIECE_BYTES = 512 * 1024;

interface ByteRange {
  start: number;
  end: number;
}

export type MediaRoots = () => string[];

/** `additionalRoots` is asked anew for every request: a sign-in changes what may be shown. */
export const mediaRootsOf =
  (shell: Pick<Shell, "folder">, additionalRoots: MediaRoots): MediaRoots =>
  () =>
    [
      join(shell.folder("videos"), "Velmora"),
      // Users move it to another drive, and leave a link in its place.
      defaultClipsRoot(shell.folder("videos")),
      join(shell.folder("pictures"), "Velmora"),
      ...additionalRoots(),
    ].map((root) => resolve(root));

export async function serveMedia(request: MediaRequest, roots: MediaRoots): Promise<MediaResponse> {
  const asked = URL.canParse(request.url) ? new URL(request.url).searchParams.get("path") : null;
  const path = await resolveMediaPath(asked ?? "", roots());
  const file = path ? await stat(path).catch(() => undefined) : undefined;
  if (!path || !file?.isFile()) {
    return { status: 404, headers: { "content-type": "text/plain" }, body: "Not found" };
  }
  const headers = { "content-type": contentTypeFor(path), "accept-ranges": "bytes" };
  const range = parseByteRange(request.headers.range, file.size);
  if (!range) {
    return {
      status: 200,
      headers: { ...headers, "content-length": String(file.size) },
      body: readInPieces(path, file, { start: 0, end: file.size - 1 }),
    };
  }
  return {
    status: 206,
    headers: {
      ...headers,
      "content-length": String(range.end - range.start + 1),
      "content-range": `bytes ${range.start}-${range.end}/${file.size}`,
    },
    body: readInPieces(path, file, range),
  };
}

/**
 * The file is open only while a piece is read: a paused player stops reading for as long as it likes, and Windows
 * neither replaces an open file nor removes its folder.
 */
function readInPieces(path: string, announced: Stats, { start, end }: ByteRange): Readable {
  async function read(position: number): Promise<Buffer> {
    const file = await open(path);
    try {
      const piece = Buffer.alloc(Math.min(PIECE_BYTES, end + 1 - position));
      const [{ bytesRead }, { ino }] = await Promise.all([
        file.read({ buffer: piece, position }),
        file.stat(),
      ]);
      if (ino !== announced.ino || bytesRead === 0) throw new Error("The file was replaced.");
      return piece.subarray(0, bytesRead);
    } finally {
      await file.close();
    }
  }
  async function* pieces() {
    for (let position = start; position <= end; ) {
      const piece = await read(position);
      position += piece.length;
      yield piece;
    }
  }
  return Readable.from(pieces(), { objectMode: false });
}

/** The real path to serve, or nothing when it lies outside every root before or after links are followed. */
async function resolveMediaPath(asked: string, roots: string[]): Promise<string | undefined> {
  if (asked === "" || asked.includes("\0")) return undefined;
  const candidate = resolve(asked);
  if (!liesUnder(candidate, roots)) return undefined;
  const [real, ...realRoots] = await Promise.all([candidate, ...roots].map(realOrSelf));
  return liesUnder(real!, realRoots) ? real : undefined;
}

const liesUnder = (path: string, roots: string[]) => roots.some((root) => isInside(path, root));

const realOrSelf = (path: string) => realpath(path).catch(() => path);

/** One byte range with inclusive ends; nothing when the header is absent or cannot be satisfied. */
export function parseByteRange(header: string | undefined, size: number): ByteRange | undefined {
  const [, first = "", last = ""] = header?.trim().match(/^bytes=(\d*)-(\d*)$/) ?? [];
  if (!first && !last) return undefined;
  const suffix = Number(last);
  if (!first && suffix === 0) return undefined;
  const start = first ? Number(first) : Math.max(0, size - suffix);
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  return start < size && start <= end ? { start, end } : undefined;
}

const contentTypeFor = (path: string) =>
  CONTENT_TYPES[path.slice(path.lastIndexOf(".") + 1).toLowerCase()] ?? "application/octet-stream";
