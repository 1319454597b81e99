/*
 * Admits sockets by ticket and passes live events on to them. A ticket is minted for a list of
 * streams, a socket trades it in through admit, and from then on publish sends that socket the
 * events of those streams.
 */
import type { WebSocket } from "ws";
import type { DeveloperLiveEvent } from "#contract/account/staff.ts";
import { randomId } from "../accounts.ts";
import type { ServiceClock } from "../clock.ts";

const TICKET_LIFE_MS = 60_000;
const MAX_UNSENT_BYTES = 8 * 1024 * 1024;

/** The service's end of the live socket. */
export class LiveFeed {
  /** The open sockets, each with the streams that its ticket named. */
  readonly sockets = new Map<WebSocket, string[]>();
  private readonly tickets = new Map<string, { streams: string[]; endsAt: number }>();

  constructor(private readonly clock: ServiceClock) {}

  mintTicket(streams: string[]): string {
    const ticket = randomId("live", 24);
    this.tickets.set(ticket, { streams, endsAt: this.clock.now() + TICKET_LIFE_MS });
    return ticket;
  }

  /** A ticket is good once. */
  admit(socket: WebSocket, ticket: string): void {
    // An unknown ticket gets an end of 0, so it fails the same test as an expired one.
    const { streams = [], endsAt = 0 } = this.tickets.get(ticket) ?? {};
    // Removed before the check, so that no second attempt can find it.
    this.tickets.delete(ticket);
    if (endsAt <= this.clock.now()) {
      socket.send(JSON.stringify({ type: "error", code: "ticket_invalid" }));
      socket.close();
      return;
    }
    this.sockets.set(socket, streams);
    socket.on("close", () => this.sockets.delete(socket));
    socket.send(JSON.stringify({ type: "hello" }));
  }

  publish(event: Omit<DeveloperLiveEvent, "type">): void {
    for (const [socket, streams] of this.sockets) {
      // A socket that reads too slowly is closed instead of letting its unsent data grow.
      if (socket.bufferedAmount > MAX_UNSENT_BYTES) socket.close(1013, "slow_consumer");
      else if (streams.includes(event.stream)) socket.send(JSON.stringify({ type: "event", ...event }));
    }
  }
}
