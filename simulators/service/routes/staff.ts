/*
 * Gives the staff console its reports, account actions, broadcasts and live feed. Most routes go
 * through one helper that finds the caller, insists on a developer account and hands the current
 * world to a small answer function. Reports come from a table of read functions, while looking at
 * or acting on one account also writes to the audit log under the operator's name. Live data takes
 * two steps: a ticket is minted over HTTP, then shown when the socket opens.
 */
import type { FastifyRequest } from "fastify";
import { z } from "zod";
import { broadcastDocumentSchema } from "#contract/account/broadcast.ts";
import { DEVELOPER_LIVE_STREAMS, developerAccountActionSchema } from "#contract/account/staff.ts";
import type { Account } from "../accounts.ts";
import { parse, Refusal } from "../refusal.ts";
import type { Servers } from "../server.ts";
import { act } from "../staff/actions.ts";
import { entriesSchema, resolveRecipients, sendBroadcast, sendSchema } from "../staff/broadcasts.ts";
import { renderBroadcast } from "../staff/emailTemplate.ts";
import { accountDetail } from "../staff/reports/accountDetail.ts";
import { accountsOverview, listAccounts } from "../staff/reports/accounts.ts";
import { clipsOverview, listClips } from "../staff/reports/clips.ts";
import { errorsOverview, listErrors } from "../staff/reports/errors.ts";
import { eventsOverview, listEvents } from "../staff/reports/events.ts";
import { landingsOverview, listLandings } from "../staff/reports/landings.ts";
import { platformOverview } from "../staff/reports/platformOverview.ts";
import { Query, type Read } from "../staff/reports/query.ts";
import { listInvoices, listLedger, listSubscriptions, revenueOverview } from "../staff/reports/revenue.ts";
import { listStorageAccounts, listStorageObjects, storageOverview } from "../staff/reports/storage.ts";
import type { World } from "../staff/world/world.ts";

/**
 * Each key is the path after /v1/developer/, and each function gets the world and the query
 * parameters. A new report needs just an entry here. The broadcast list drops each document; the
 * route for a single broadcast returns the full row.
 */
const READS: Record<string, Read> = {
  accounts: listAccounts,
  "accounts/overview": accountsOverview,
  "revenue/overview": revenueOverview,
  "revenue/invoices": listInvoices,
  "revenue/ledger": listLedger,
  "revenue/subscriptions": listSubscriptions,
  clips: listClips,
  "clips/overview": clipsOverview,
  "storage/overview": storageOverview,
  "storage/accounts": listStorageAccounts,
  "storage/objects": listStorageObjects,
  events: listEvents,
  "events/overview": eventsOverview,
  errors: listErrors,
  "errors/overview": errorsOverview,
  utm: listLandings,
  "utm/overview": landingsOverview,
  "email/broadcasts": (world, parameters) =>
    new Query(world, parameters).page(
      world.broadcasts.map(({ document: _, ...row }) => row),
      { created_at: (row) => row.created_at },
    ),
};

const ticketSchema = z.strictObject({ streams: z.array(z.enum(DEVELOPER_LIVE_STREAMS)).min(1) });

type Request = FastifyRequest<{ Params: { id: string } }>;

/** What the staff console reads and does. Every request is checked for coming from a staff account. */
export function staffRoutes({ api, state }: Servers): void {
  const { backOffice } = state;
  // Registers a route that runs the staff check ahead of its answer. Routes added through it need
  // no check of their own.
  const route = (
    method: "GET" | "POST",
    path: string,
    answer: (world: World, request: Request, operator: Account) => object,
  ) =>
    api.route({
      method,
      url: `/v1/developer/${path}`,
      // A caller who is not signed in is refused by activeCaller; one who is signed in but not
      // staff gets 403. The world is read at each request, not captured when the route is
      // registered.
      handler: async (request: Request) => {
        const operator = state.activeCaller(request);
        if (!operator.developer) throw new Refusal(403, "forbidden", "This account is not staff.");
        return answer(backOffice.world, request, operator);
      },
    });

  // Runs after the answer has gone out, so the caller does not wait for it. The hook belongs to
  // the API server and is not limited to the staff routes.
  api.addHook("onResponse", async () => backOffice.catchUp());

  // Request URLs are bare paths, which URL cannot parse without a base. Only the query is used, so
  // the origin does not affect the result.
  for (const [path, read] of Object.entries(READS))
    route("GET", path, (world, { url }) => read(world, new URL(url, state.origins.api).searchParams));
  route("GET", "overview", (world) => platformOverview(world, backOffice.live.sockets.size));
  route("GET", "errors/:id", (world, request) => named(world.errors, request));

  route("GET", "accounts/:id", (world, request, operator) => {
    // Accounts are looked up in the service's own state, while errors and broadcasts come from the
    // world.
    const account = named(state.accounts.all, request);
    world.audit(operator, account, "account.read", { request_id: request.id });
    return accountDetail(world, account);
  });
  route("POST", "accounts/:id/actions", (world, request, operator) => {
    const account = named(state.accounts.all, request);
    const asked = parse(developerAccountActionSchema, request.body);
    // Acts before auditing, so an action that throws leaves no entry. The detail is built last and
    // therefore shows the account after the action.
    act(world, operator, account, asked);
    // Taking down a clip is filed under clip; other actions get the account prefix.
    const kind = asked.action === "unpost_clip" ? "clip.unpost" : `account.${asked.action}`;
    world.audit(operator, account, kind, {
      reason: asked.reason,
      ticket_id: asked.ticket_id,
      request_id: request.id,
    });
    return accountDetail(world, account);
  });

  route("POST", "email/recipients", (world, { body }) =>
    resolveRecipients(world, parse(z.strictObject({ entries: entriesSchema }), body).entries),
  );
  route("POST", "email/preview", (_, { body }, operator) =>
    renderBroadcast(parse(broadcastDocumentSchema, body), operator),
  );
  route("POST", "email/broadcasts", (world, { body }, operator) =>
    sendBroadcast(world, operator, parse(sendSchema, body)),
  );
  route("GET", "email/broadcasts/:id", (world, request) => named(world.broadcasts, request));

  route("POST", "live/tickets", (_, { body }) => {
    // The streams are fixed when the ticket is minted; the socket address carries nothing but the
    // ticket.
    const ticket = backOffice.live.mintTicket(parse(ticketSchema, body).streams);
    // Replacing just the leading http also turns https into wss.
    return { url: `${state.origins.api.replace(/^http/, "ws")}/v1/developer/live/${ticket}` };
  });
  // Registered directly, as the helper has no websocket option. The id in the path is the ticket
  // from the route above, and admit receives it with the socket.
  api.get("/v1/developer/live/:id", { websocket: true }, (socket, request) =>
    backOffice.live.admit(socket, (request as Request).params.id),
  );
}

/**
 * Finds the row whose id is in the path. It throws instead of returning undefined, so callers can
 * use the result at once.
 */
function named<Row extends { id: string }>(rows: Row[], { params }: Request): Row {
  const row = rows.find(({ id }) => id === params.id);
  if (!row) throw new Refusal(404, "not_found", "There is no such record.");
  return row;
}
