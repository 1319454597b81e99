/*
 * Answers at the addresses that the object store hands out: PUT adds a chunk to an upload session,
 * GET reads a stored file whole or in part. A sender learns its position from the answer to a PUT,
 * which is 308 while bytes are missing and 200 once all are held.
 */
import { createReadStream } from "node:fs";
import { Refusal } from "../refusal.ts";
import type { Servers } from "../server.ts";

type ByToken = { Params: { token: string } };

/** The object store's own protocol. It knows no accounts: whoever has an address may use it. */
export function storageRoutes({ api, state: { storage } }: Servers): void {
  // Registered as a plugin of its own, so that the change of body parsers stays within this scope
  // and the other API routes keep theirs.
  api.register(async (streaming) => {
    streaming.removeAllContentTypeParsers();
    // Leaves the body unread, so that `receive` can stream it from `raw` to disk.
    streaming.addContentTypeParser("*", (_request, _body, done) => done(null));

    streaming.put<ByToken>("/storage/uploads/:token", async ({ params, headers, raw }, reply) => {
      const session = storage.session(params.token);
      if (!session) throw new Refusal(404, "not_found", "There is no such session.");
      const [, first, last, size] =
        /^bytes (?:\*|(\d+)-(\d+))\/(\d+)$/.exec(headers["content-range"] ?? "") ?? [];
      const length = first === undefined ? 0 : Number(last) - Number(first) + 1;
      if (
        Number(size) !== session.size ||
        length !== Number(headers["content-length"]) ||
        Number(last) >= session.size
      )
        throw new Refusal(400, "invalid_request", "The range does not fit the session.");
      // When the sender has gone away, nobody waits for an answer.
      if (length > 0) await storage.receive(session, Number(first), raw).catch(() => {});
      // Real object stores call this empty answer a page.
      if (session.held === session.size) return reply.status(200).type("text/html").send();
      // The end is inclusive: 100 held bytes give `bytes=0-99`. Zero bytes can't be written this
      // way, so the header is then left out.
      if (session.held > 0) reply.header("range", `bytes=0-${session.held - 1}`);
      return reply.status(308).send();
    });
  });

  api.get<ByToken>("/storage/objects/:token", ({ params, headers }, reply) => {
    const file = storage.linked(params.token);
    if (!file) throw new Refusal(404, "not_found", "There is no such object.");
    const [range, first, last] = /^bytes=(\d+)-(\d*)$/.exec(headers.range ?? "") ?? [];
    const start = Number(first ?? 0);
    // Of 1000 bytes, `bytes=100-` gives 100 to 999, and an end beyond the file is cut to 999. A
    // start at 1000 or later is answered with 416.
    const end = Math.min(Number(last || file.size), file.size - 1);
    if (start > end) return reply.status(416).send();
    if (range) reply.status(206).header("content-range", `bytes ${start}-${end}/${file.size}`);
    reply.type(file.content_type).headers({ "accept-ranges": "bytes", "content-length": end - start + 1 });
    return reply.send(createReadStream(file.path, { start, end }));
  });
}
