import { randomBytes, timingSafeEqual } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { pipeline } from "node:stream";
import type { PageFiles } from "../common/pageFiles.ts";
import type { MediaRequest, MediaResponse } from "../shell.ts";

type Handler = (request: MediaRequest) => Promise<MediaResponse>;

/** Every window starts with an empty document, as dark as the application. */
const BLANK_DOCUMENT = '<title>Velmora</title><body style="background:#0c0d10">';
const BLANK_PATH = "/velmora-blank/";
/** Long messages to the pages. */
const LETTER_SCHEME = "velmora-letter";
/** A page that was left meanwhile never fetches its letter. */
const LETTER_KEPT_MS = 60_000;
/** An answer is not worth keeping: at the next start its address has another port. */
const NOT_KEPT = { "cache-control": "no-store" };

export function isBlank(url: string): boolean {
  return url === "" || url.replace(/^http:\/\/127\.0\.0\.1:\d+/, "").startsWith(BLANK_PATH);
}

/**
 * Gives Chromium what is too large for its debugging pipe: media and the page's scripts. The pages only ever see their
 * own addresses; whoever does not know the token gets nothing but the blank document.
 */
export class LoopbackServer {
  /** By media scheme. */
  readonly handlers = new Map<string, Handler>();
  private readonly token = randomBytes(32).toString("hex");
  private readonly server = createServer((request, response) => void this.answer(request, response));

  private readonly letters = new Map<string, string>();
  private lastLetter = 0;

  private port = 0;

  constructor(private readonly files: PageFiles) {
    this.handlers.set(LETTER_SCHEME, async ({ url }) => {
      const body = this.letters.get(url);
      this.letters.delete(url);
      return { status: body === undefined ? 404 : 200, headers: {}, body: body ?? "" };
    });
  }

  async start(): Promise<void> {
    await new Promise<void>((resolve, reject) => {
      this.server.once("error", reject);
      this.server.listen(0, "127.0.0.1", resolve);
    });
    this.port = (this.server.address() as AddressInfo).port;
    this.server.unref();
  }

  /** Where Chromium fetches what a page asked for under `url`. */
  addressFor(url: string): string {
    return `${this.origin}/${this.token}?${encodeURIComponent(url)}`;
  }

  /** Keeps a text until a page fetches it from the address that this answers. */
  leave(text: string): string {
    const address = `${LETTER_SCHEME}://letter/${++this.lastLetter}`;
    this.letters.set(address, text);
    setTimeout(() => this.letters.delete(address), LETTER_KEPT_MS).unref();
    return address;
  }

  /** Every address that begins so shows the blank document. */
  get blankAddress(): string {
    return this.origin + BLANK_PATH;
  }

  private get origin(): string {
    return `http://127.0.0.1:${this.port}`;
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const [path = "", query = ""] = (request.url ?? "").split("?");
    if (path.startsWith(BLANK_PATH)) {
      response.writeHead(200, { "content-type": "text/html", ...NOT_KEPT }).end(BLANK_DOCUMENT);
      return;
    }
    if (!this.knowsToken(path.slice(1))) {
      response.writeHead(403).end();
      return;
    }
    try {
      const url = decodeURIComponent(query);
      if (this.files.owns(url)) {
        const { status, headers, body } = await this.files.answer(url);
        response.writeHead(status, { ...headers, ...NOT_KEPT }).end(body);
        return;
      }
      const handler = this.handlers.get(new URL(url).protocol.slice(0, -1));
      if (!handler) throw new Error("No handler for this scheme.");
      const headers = Object.entries(request.headers).map(([name, value]) => [name, String(value)]);
      const {
        status,
        headers: answered,
        body,
      } = await handler({ url, headers: Object.fromEntries(headers) });
      response.writeHead(status, answered);
      if (typeof body === "string") response.end(body);
      else pipeline(body, response, () => {});
    } catch {
      if (response.headersSent) response.destroy();
      else response.writeHead(500).end();
    }
  }

  private knowsToken(text: string): boolean {
    const given = Buffer.from(text);
    const own = Buffer.from(this.token);
    return given.length === own.length && timingSafeEqual(given, own);
  }

  close(): void {
    this.server.close();
    this.server.closeAllConnections();
  }
}
