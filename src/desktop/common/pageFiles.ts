/*
 * Turns an address into status, headers and bytes, from two sources told apart by origin.
 * Documents given as HTML get an address that is valid until they are forgotten, and everything
 * else is read from the page folder at each request. A missing document or an unreadable file ends
 * as a 404 answer, not as an error.
 */
import { readFile } from "node:fs/promises";
import { extname, join, sep } from "node:path";

/** The policy of a document in memory, which may load nothing from elsewhere. */
const DOCUMENT_POLICY =
  "default-src data: blob: 'unsafe-inline'; frame-src 'none'; object-src 'none'; base-uri 'none'; form-action 'none'";

const CONTENT_TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".webp": "image/webp",
  ".ico": "image/x-icon",
  ".woff2": "font/woff2",
  ".woff": "font/woff",
  ".ttf": "font/ttf",
  ".mp4": "video/mp4",
  ".webm": "video/webm",
};

interface PageAnswer {
  status: number;
  headers: Record<string, string>;
  body: Buffer;
}

/** The application's own pages: the files of its page folder and documents kept in memory. */
export class PageFiles {
  private readonly documents = new Map<string, string>();
  private lastDocument = 0;

  constructor(
    private readonly folder: string,
    private readonly pageOrigin: string,
    private readonly documentOrigin: string,
  ) {}

  owns(url: string): boolean {
    return url.startsWith(`${this.pageOrigin}/`) || url.startsWith(`${this.documentOrigin}/`);
  }

  address(file: string): string {
    return `${this.pageOrigin}/${file}`;
  }

  keepDocument(html: string): string {
    // Numbers count up from 1 and are not used again, so an address that was forgotten cannot show
    // a later document.
    const address = `${this.documentOrigin}/${++this.lastDocument}`;
    this.documents.set(address, html);
    return address;
  }

  forgetDocument(address: string): void {
    this.documents.delete(address);
  }

  async answer(url: string): Promise<PageAnswer> {
    const { protocol, host, pathname } = new URL(url);
    // Put together by hand because `URL.origin` is the text "null" for schemes the URL standard
    // does not know. Query and fragment play no part in the lookup.
    const origin = `${protocol}//${host}`;
    if (origin === this.documentOrigin) {
      const html = this.documents.get(origin + pathname);
      if (html === undefined) return notFound();
      const headers = {
        "content-type": "text/html; charset=utf-8",
        "content-security-policy": DOCUMENT_POLICY,
      };
      return { status: 200, headers, body: Buffer.from(html) };
    }
    try {
      const path = join(this.folder, decodeURIComponent(pathname));
      // An encoded slash survives URL parsing, so "/..%2Fnotes" leaves the folder only after
      // decoding. The separator keeps out a neighbour such as "pages-old" beside "pages". The
      // folder must be normalized and have no separator at its end, or nothing matches.
      if (!path.startsWith(this.folder + sep)) return notFound();
      const type = CONTENT_TYPES[extname(path).toLowerCase()] ?? "application/octet-stream";
      const body = await readFile(path);
      return { status: 200, headers: { "content-type": type, "cache-control": "no-cache" }, body };
    } catch {
      return notFound();
    }
  }
}

function notFound(): PageAnswer {
  return { status: 404, headers: { "content-type": "text/plain" }, body: Buffer.from("Not found") };
}
