import type { Faults } from "../faults.ts";
import type { ObjectStore } from "./objectStore.ts";

const CHUNKS = "PUT /storage/uploads/:token";

/**
 * Plans `count` disturbances among the next `requests` requests: connections dropped and errors answered, before or
 * after the work was done, sessions that expire, and bytes that storage loses.
 */
export function planBadNetwork(
  { faults, state: { storage } }: { faults: Faults; state: { storage: ObjectStore } },
  random: () => number,
  { count, requests }: { count: number; requests: number },
): void {
  const expireSessions = async () => storage.sessions.clear();
  const loseBytes = async () => {
    for (const session of storage.sessions.values()) session.held = Math.floor(session.held / 2);
  };
  for (let planned = 0; planned < count; planned++) {
    const skip = Math.floor(random() * requests);
    const when = random() < 0.5 ? "before" : "after";
    const kind = random();
    if (kind < 0.4) faults.fail("*", { skip, when, drop: true });
    else if (kind < 0.8) faults.fail("*", { skip, when, status: 503, code: "service_unavailable" });
    // About four requests in ten go to storage.
    else faults.fail(CHUNKS, { skip: Math.floor(skip * 0.4), wait: kind < 0.9 ? expireSessions : loseBytes });
  }
}
