import { randomUUID } from "node:crypto";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

/** Hands pictures to ffmpeg that are drawn only when it asks for them. Nobody else knows their addresses. */
export class PictureServer {
  /** Why a picture could not be drawn. */
  failure: unknown;
  private readonly pictures = new Map<string, () => Promise<Buffer>>();
  private listening?: Promise<void>;
  private readonly server = createServer(async ({ url = "" }, response) => {
    try {
      response.end(await this.pictures.get(url)!());
    } catch (error) {
      this.failure ??= error;
      response.destroy();
    }
  });

  open(): Promise<void> {
    this.listening ??= new Promise((resolve, reject) => {
      this.server.once("error", reject).listen(0, "127.0.0.1", resolve);
    });
    return this.listening;
  }

  close(): void {
    this.server.close();
    this.server.closeAllConnections();
  }

  /** Answers the picture's address. */
  offer(draw: () => Promise<Buffer>): string {
    const path = `/${randomUUID()}`;
    this.pictures.set(path, draw);
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}${path}`;
  }
}
