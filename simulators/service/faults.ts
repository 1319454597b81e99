import type { IncomingHttpHeaders } from "node:http";
import { Readable } from "node:stream";
import { setTimeout } from "node:timers/promises";
import type { FastifyInstance, FastifyReply, FastifyRequest } from "fastify";
import type { ServiceClock } from "./clock.ts";

/** How a route misbehaves. It may `wait`, and then do one thing more: `drop`, `endless` or `status`. */
export interface Fault {
  /** "after": the route has done its work, and only the answer suffers. Default "before". */
  when?: "before" | "after";
  /** How many requests pass untouched first. */
  skip?: number;
  /** How many requests suffer; one unless given. */
  times?: number;
  /** Keeps the request waiting: for so many milliseconds, or until the function's promise settles. */
  wait?: number | (() => Promise<unknown>);
  /** Closes the connection without an answer. */
  drop?: boolean;
  /** Sends an answer that never ends. */
  endless?: boolean;
  /** Answers with this status: with `body` (a text goes as it is), or else with an error envelope. */
  status?: number;
  code?: string;
  fields?: { field: string; message: string }[];
  headers?: Record<string, string>;
  body?: unknown;
}

export interface LoggedRequest {
  /** The method and the route's pattern: "PUT /v1/clips/:clipId/project". */
  route: string;
  url: string;
  headers: IncomingHttpHeaders;
  /** The parsed body. Of raw bytes only their number is kept. */
  body: unknown;
  /** Absent until an answer has gone out. */
  status?: number;
}

/** How a service that is down answers: with a status, or "none" when it cannot be reached. */
type Absence = 429 | 500 | 503 | "none";

const MAX_LOGGED_REQUESTS = 10_000;

/** Notes every request, and disturbs those that a test asks it to. */
export class Faults {
  private readonly log: LoggedRequest[] = [];
  private planned: { route: string; fault: Fault; seen: number }[] = [];
  /** The computers that have no connection, by installation id. */
  readonly offline = new Set<unknown>();
  private absence: { answer: Absence; until: number } | undefined;
  /** Keeps each request waiting before the service works on it, and before its answer leaves. */
  turn?: (when: "before" | "after", request: LoggedRequest) => Promise<unknown>;

  constructor(private readonly clock: ServiceClock) {}

  /** `route` is written as in `LoggedRequest`; "*" is every route. */
  fail(route: string, fault: Fault): void {
    this.planned.push({ route, fault, seen: 0 });
  }

  /** Keeps the route's next request waiting until it is released; `more` may skip some first, or spoil it afterwards. */
  hold(route: string, when?: Fault["when"], more?: Fault): { reached: Promise<void>; release: () => void } {
    let release = () => {};
    const released = new Promise<void>((resolve) => {
      release = resolve;
    });
    const reached = new Promise<void>((resolve) => {
      const wait = () => {
        resolve();
        return released;
      };
      this.fail(route, { ...more, when, wait });
    });
    return { reached, release };
  }

  /** Refuses every request for this long by the service's clock. A 429 or 503 says how long it will still take. */
  restFor(seconds: number, answer: Absence = 503): void {
    this.absence = { answer, until: this.clock.now() + seconds * 1000 };
  }

  heal(): void {
    this.planned = [];
    this.absence = undefined;
    this.offline.clear();
  }

  requests(route?: string): LoggedRequest[] {
    return this.log.filter((request) => route === undefined || request.route === route);
  }

  watch(server: FastifyInstance): void {
    const watched = new WeakMap<FastifyRequest, { logged: LoggedRequest; fault?: Fault }>();
    server.addHook("preHandler", async (request, reply) => {
      const { method, url, headers, body, routeOptions } = request;
      const route = `${method} ${routeOptions.url ?? url}`;
      const logged = { route, url, headers, body: Buffer.isBuffer(body) ? { bytes: body.length } : body };
      if (this.log.push(logged) > MAX_LOGGED_REQUESTS) this.log.shift();
      await this.turn?.("before", logged);
      const isOffline = this.offline.has(headers["x-velmora-installation-id"]);
      const fault = isOffline ? { drop: true } : (this.resting() ?? this.take(route));
      watched.set(request, { logged, fault });
      if (!fault || fault.when === "after") return;
      const payload = await disturb(fault, reply);
      if (payload !== undefined) return reply.send(payload);
    });
    server.addHook("onSend", async (request, reply, payload) => {
      const { logged, fault } = watched.get(request) ?? {};
      if (logged) await this.turn?.("after", logged);
      const replaced = fault?.when === "after" ? await disturb(fault, reply) : undefined;
      if (logged && !fault?.drop) logged.status = reply.statusCode;
      return replaced ?? payload;
    });
  }

  private resting(): Fault | undefined {
    const { answer, until = 0 } = this.absence ?? {};
    const seconds = Math.ceil((until - this.clock.now()) / 1000);
    if (!answer || seconds <= 0) return undefined;
    if (answer === "none") return { drop: true };
    if (answer === 500) return { status: 500, code: "internal" };
    const code = answer === 429 ? "rate_limited" : "service_unavailable";
    return { status: answer, code, headers: { "retry-after": `${seconds}` } };
  }

  private take(route: string): Fault | undefined {
    for (const plan of this.planned) {
      const { skip = 0, times = 1 } = plan.fault;
      if ((plan.route !== route && plan.route !== "*") || plan.seen >= skip + times) continue;
      if (++plan.seen > skip) return plan.fault;
    }
    return undefined;
  }
}

/** What is sent instead of the route's answer, if anything. */
async function disturb(fault: Fault, reply: FastifyReply): Promise<string | Readable | undefined> {
  const { wait, status, code, fields, headers = {} } = fault;
  if (wait) await (typeof wait === "number" ? setTimeout(wait, undefined, { ref: false }) : wait());
  if (fault.drop) {
    reply.raw.destroy();
    return "";
  }
  if (fault.endless) return Readable.from(blanks());
  if (status === undefined) return undefined;
  reply.status(status).type("application/json").headers(headers);
  const { body = { error: { code, message: "Told to fail.", fields, request_id: reply.request.id } } } =
    fault;
  return typeof body === "string" ? body : JSON.stringify(body);
}

function* blanks(): Generator<Buffer> {
  const chunk = Buffer.alloc(256 * 1024, " ");
  for (;;) yield chunk;
}
