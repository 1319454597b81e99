/*
 * Fills the simulated world with customers and their past. For each one it draws a joining date, a
 * status and a last visit, adds the account, and records its habits, registration and verification
 * mail. Accounts that got past the pending stage also receive sessions and trading, and some get
 * billing, a support ticket or a lock entry in the audit. The later steps rely on the account and
 * its habits being there already, and take their dates from the joining date and last visit.
 */
import type { Account } from "../../accounts.ts";
import { seedBilling } from "./billing.ts";
import { seedTrading } from "./trading.ts";
import { DAY_MS, iso, type World } from "./world.ts";

export const CUSTOMERS = 420;
const HISTORY_DAYS = 400;

const FIRST_NAMES =
  `Ada Amir Bea Carlos Chen Dara Elif Emeka Farah Finn Greta Hugo Ines Ivan Jonas Kaito Lena Luca Maya
  Mateo Nadia Noah Olga Omar Priya Quinn Rosa Sami Tariq Uma Vera Wei Yara Zoe`.split(/\s+/);
const LAST_NAMES =
  `Abara Berg Costa Dubois Eriksen Fischer Garcia Haddad Ito Jensen Kaya Larsen Moreau Novak Okafor Park
  Rossi Silva Tanaka Ueda Varga Weber Yilmaz Zhang`.split(/\s+/);
const RARE_STATUSES = ["pending_email", "pending_profile", "locked", "deletion_pending", "deleted"] as const;
const TICKETS = [
  ["An export stops at 90 percent", "bug"],
  ["I was charged twice this month", "billing"],
  ["Short trades are not detected on my second screen", "bug"],
  ["How do I change my username?", "question"],
] as const;

/** A platform that grows: recent months bring more people than early ones. */
export function seedCustomers(world: World, operator: Account): void {
  const { dice, now } = world;
  for (let number = 1; number <= CUSTOMERS; number++) {
    // Raising the draw to a power above 1 pulls it towards 0, and so towards today. A draw of 0.5
    // becomes about 0.33, which is 132 days ago instead of 200. The 600,000 ms keep every joining
    // date at least ten minutes in the past.
    const joined = now - Math.round(dice.next() ** 1.6 * HISTORY_DAYS * DAY_MS) - 600_000;
    const status = dice.chance(0.86) ? "active" : dice.favour(RARE_STATUSES);
    // Holds for locked and deleted accounts too, so they keep a name and a history.
    const hasStarted = !status.startsWith("pending");
    const isStillHere = status === "active" && dice.chance(0.7);
    // The cube favours recent visits: a draw of 0.5 gives an eighth of the span, or 2.5 days when
    // the span is 20. Taking the smaller span keeps the visit from falling before the joining
    // date.
    const lastSeen = isStillHere
      ? now - dice.next() ** 3 * Math.min(now - joined, 20 * DAY_MS)
      : dice.between(joined, now);
    const [first, last] = [dice.pick(FIRST_NAMES), dice.pick(LAST_NAMES)];
    // The running number sets apart customers who drew the same names. Pending accounts have no
    // username, names or last login yet.
    const account = world.state.accounts.add(first, {
      id: dice.id("acct"),
      email: `${first}.${last}${number}@example.${dice.favour(["com", "org", "net"])}`.toLowerCase(),
      username: hasStarted ? `${first}${last[0]}${number}`.toLowerCase() : null,
      first_name: hasStarted ? first : null,
      last_name: hasStarted ? last : null,
      status,
      email_verified: status !== "pending_email",
      developer: status === "active" && dice.chance(0.008),
      cloud_sync_enabled: hasStarted && dice.chance(0.6),
      created_at: iso(joined),
      last_login_at: hasStarted ? iso(lastSeen) : null,
    });
    // Has to come before seedSessions, which reads the habits without checking that they exist.
    world.habits.set(account, {
      platform: dice.chance(0.03) ? "linux" : dice.pick(["darwin", "win32"]),
      app_version: dice.favour(["0.4.2", "0.4.1", "0.4.0", "0.3.7"]),
      ip: dice.address(),
      marketing_email: dice.chance(0.78),
    });
    world.note(account, {
      source: "accounts",
      kind: "account.registered",
      at: iso(joined),
      summary: `${account.email} registered`,
    });
    // A customer who got started must have received this mail, so only pending accounts can have
    // one that is being retried or was given up.
    world.mail(
      account,
      "verify_email",
      joined,
      hasStarted ? "sent" : dice.favour(["sent", "dead_letter", "retry"]),
    );
    if (!hasStarted) continue;
    seedSessions(world, account, joined, lastSeen);
    seedTrading(world, account, joined, lastSeen);
    // Checkout falls within 20 days of joining and not after the last visit.
    if (dice.chance(0.45))
      seedBilling(world, account, dice.between(joined, Math.min(lastSeen, joined + 20 * DAY_MS)));
    if (dice.chance(0.18)) seedTicket(world, operator, account, dice.between(joined, now));
    if (status === "locked")
      world.audit(operator, account, "account.lock", {
        at: iso(lastSeen),
        reason: "Posted clips that were not theirs",
      });
  }
}

function seedSessions(world: World, account: Account, joined: number, lastSeen: number): void {
  const { dice } = world;
  const { platform, app_version, ip } = world.habits.get(account)!;
  // The first round is the latest session and uses the last visit, which matches the account's
  // last login. The second is on the web and the third is signed out. Accounts that are not active
  // have all their sessions revoked.
  for (let older = 0, count = dice.between(1, 4); older < count; older++) {
    const at = iso(older ? dice.between(joined, lastSeen) : lastSeen);
    const isDesktop = older !== 1;
    const isRevoked = account.status !== "active" || older === 2;
    // Only the network part of the address is kept, with the last number replaced by 0/24. A
    // revoked session ends at the moment of its last use.
    world.sessions.push({
      id: dice.id("ses"),
      account_id: account.id,
      client_type: isDesktop ? "desktop" : "web",
      platform: isDesktop ? platform : null,
      label: isDesktop ? `${account.first_name}'s ${platform === "darwin" ? "Mac" : "PC"}` : null,
      app_version: isDesktop ? app_version : null,
      ip_prefix: ip.replace(/\d+$/, "0/24"),
      last_used_at: at,
      revoked_at: isRevoked ? at : null,
      revoke_reason: isRevoked ? "logout" : null,
    });
    world.note(account, {
      source: "accounts",
      kind: "account.signed_in",
      at,
      ip,
      summary: `${account.email} signed in`,
    });
  }
}

function seedTicket(world: World, operator: Account, account: Account, time: number): void {
  const { dice } = world;
  const [subject, type] = dice.pick(TICKETS);
  // Tickets older than ten days are closed, so the open ones are recent.
  world.tickets.push({
    id: dice.id("tkt"),
    account_id: account.id,
    subject,
    type,
    status: world.now - time > 10 * DAY_MS ? "closed" : dice.pick(["open", "waiting_on_customer"]),
    priority: dice.favour(["normal", "low", "high"]),
    updated_at: iso(time),
  });
  // Leaves a trace of the operator opening the account at the time of the ticket.
  world.audit(operator, account, "account.read", { at: iso(time), request_id: dice.id("req") });
}
