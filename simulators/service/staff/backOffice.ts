import { ACTIVITY_TYPES } from "#contract/service/account.ts";
import type { Records } from "../records.ts";
import { seedBroadcasts } from "./broadcasts.ts";
import { LiveFeed } from "./liveFeed.ts";
import { followOwnTraders } from "./world/ownTraders.ts";
import { madeUpCustomers, noteActivity, noteFailure, nth, seedRows, tradeOf } from "./world/rows.ts";
import { World } from "./world/world.ts";

const BUSTLE_MS = 700;

/** What the staff console shows. Its customers are made up when someone first looks, so that nobody else waits. */
export class BackOffice {
  readonly live: LiveFeed;
  private seeded?: { world: World; catchUp: () => void };

  constructor(private readonly state: Records) {
    this.live = new LiveFeed(state.clock);
  }

  get world(): World {
    this.seeded ??= this.seed();
    this.catchUp();
    return this.seeded.world;
  }

  /** Takes in what the service's real clients have done since. */
  catchUp(): void {
    this.seeded?.catchUp();
  }

  /** From now on the made-up customers go on trading while someone watches. */
  startBustle(): void {
    let count = 0;
    setInterval(() => {
      if (this.live.sockets.size > 0) somethingHappens(this.world, count++);
    }, BUSTLE_MS).unref();
  }

  private seed() {
    const world = new World(this.state, (event) => this.live.publish(event));
    const operator = this.state.accounts.add("Support", { developer: true });
    seedRows(world, operator);
    seedBroadcasts(world, operator);
    return { world, catchUp: followOwnTraders(world) };
  }
}

function somethingHappens(world: World, number: number): void {
  const account = nth(
    madeUpCustomers(world).filter(({ status }) => status === "active"),
    number,
  );
  if (number % 20 === 3) noteFailure(world, number, world.now);
  else if (number % 9 === 5) world.mail(account, "weekly_summary", world.now, "sent");
  else if (number % 20 === 13)
    world.book(account, "checkout_created", world.now, { actor: { kind: "account", id: account.id } });
  else noteActivity(world, account, nth(ACTIVITY_TYPES, number), tradeOf(number));
}
