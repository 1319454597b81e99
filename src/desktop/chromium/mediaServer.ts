/*
 * Serves media to Chromium over HTTP on 127.0.0.1. A request whose path is the random token has
 * its query decoded back into the original address, and the scheme of that address picks the
 * handler that answers. `start` must have resolved before `addressFor` is called, as the port is
 * read from the listening socket.
 */
import { randomBytes, timingSafeEqual } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { pipeline } from "node:stream";
import type { MediaRequest, MediaResponse } from "../shell.ts";

type Handler = (request: MediaRequest) => Promise<MediaResponse>;

/**
 * Streams the media schemes' answers to Chromium over the loopback interface. The pages only ever see the scheme's
 * own addresses; whoever does not know the token gets nothing.
 */
export class MediaServer {
  /**
   * Keyed by scheme without its colon, as `answer` cuts that off before the lookup.
   */
  readonly handlers = new Map<string, Handler>();
  private readonly token = randomBytes(32).toString("hex");
  private readonly server = createServer((request, response) => void this.answer(request, response));

  async start(): Promise<void> {
    await new Promise<void>((resolve, reject) => {
      this.server.once("error", reject);
      this.server.listen(0, "127.0.0.1", resolve);
    });
    // The listening socket alone does not keep the process running.
    this.server.unref();
  }

  /** Where Chromium fetches what a page asked for under `url`. */
  addressFor(url: string): string {
    const { port } = this.server.address() as AddressInfo;
    // Encoding turns a `?` inside `url` into `%3F`, so `answer` can split at the sole question
    // mark.
    return `http://127.0.0.1:${port}/${this.token}?${encodeURIComponent(url)}`;
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const [path = "", query = ""] = (request.url ?? "").split("?");
    if (!this.knowsToken(path.slice(1))) {
      response.writeHead(403).end();
      return;
    }
    try {
      const url = decodeURIComponent(query);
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
      // Once the headers are out, the status can no longer become 500, so the connection is cut
      // instead.
      if (response.headersSent) response.destroy();
      else response.writeHead(500).end();
    }
  }

  private knowsToken(text: string): boolean {
    const given = Buffer.from(text);
    const own = Buffer.from(this.token);
    // `timingSafeEqual` throws on unequal lengths, so the length is compared first.
    return given.length === own.length && timingSafeEqual(given, own);
  }

  close(): void {
    this.server.close();
    this.server.closeAllConnections();
  }
}
