/*
 * Builds the Fastify server that route groups are added to, and settles what they share: body
 * parsing, request ids, the clock's date and the shape of errors. Handlers refuse by throwing, and
 * a single error handler turns whatever is thrown into the JSON answer.
 */
import formBodies from "@fastify/formbody";
import webSockets from "@fastify/websocket";
import Fastify, { type FastifyError, type FastifyInstance } from "fastify";
import { randomId } from "./accounts.ts";
import type { ServiceClock } from "./clock.ts";
import type { Faults } from "./faults.ts";
import { Refusal } from "./refusal.ts";
import type { ServiceState } from "./state.ts";

/** What a group of routes is given: the API's server, the web site's, and what both know. */
export interface Servers {
  api: FastifyInstance;
  site: FastifyInstance;
  state: ServiceState;
}

const MAX_BODY_BYTES = 64 * 1024 * 1024;

/** A server without routes. Bodies that are no JSON, text or form arrive as a Buffer. */
export async function createServer(faults: Faults, clock: ServiceClock): Promise<FastifyInstance> {
  const server = Fastify({
    bodyLimit: MAX_BODY_BYTES,
    forceCloseConnections: true,
    genReqId: () => randomId("req", 8),
  });
  // Plugins are awaited before any route exists, since the websocket plugin has to be loaded ahead
  // of the routes it serves.
  await server.register(formBodies);
  await server.register(webSockets);
  server.addContentTypeParser("*", { parseAs: "buffer" }, (_, bytes, done) => done(null, bytes));
  // Set at the very start, so that refusals carry the id as well. The error body repeats the same
  // id.
  server.addHook("onRequest", async (request, reply) => {
    reply.header("x-request-id", request.id);
  });
  faults.watch(server);
  // Puts the service clock's time in the date header, so a client that reads it sees the time that
  // tokens are measured by.
  server.addHook("onSend", async (_, reply) => {
    reply.header("date", new Date(clock.now()).toUTCString());
  });
  // Thrown rather than sent, so that an unknown route gets the common error shape.
  server.setNotFoundHandler(() => {
    throw new Refusal(404, "not_found", "There is no such route.");
  });
  server.setErrorHandler((error: FastifyError, request, reply) => {
    const { status, code, message, details } = error instanceof Refusal ? error : refusalOf(error);
    if (details.retryAfterSeconds !== undefined) reply.header("retry-after", details.retryAfterSeconds);
    return reply
      .status(status)
      .send({ error: { code, message, fields: details.fields, request_id: request.id } });
  });
  return server;
}

/**
 * Errors below 500, such as malformed JSON, keep their status. Anything else, including an error
 * without a status, is printed and answered as 500.
 */
function refusalOf(error: FastifyError): Refusal {
  const { statusCode = 500, message } = error;
  if (statusCode < 500)
    return new Refusal(statusCode, statusCode === 413 ? "request_too_large" : "invalid_request", message);
  console.error(error);
  return new Refusal(500, "internal", message);
}
