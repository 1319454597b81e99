import { ACTIVITY_TYPES } from "#contract/service/account.ts";
import type { Records } from "../records.ts";
import { seedBroadcasts } from "./broadcasts.ts";
import { LiveFeed } from "./liveFeed.ts";
import { CUSTOMERS, seedCustomers } from "./world/customers.ts";
import { followOwnTraders } from "./world/ownTraders.ts";
import { noteActivity, someTrade } from "./world/trading.ts";
import { noteFailure, seedTraffic } from "./world/traffic.ts";
import { World } from "./world/world.ts";

const BUSTLE_MS = 700;

/** The staff's side of the service. Its world is made up when someone first looks, so nobody else waits for it. */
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
    setInterval(() => {
      if (this.live.sockets.size > 0) somethingHappens(this.world);
    }, BUSTLE_MS).unref();
  }

  private seed() {
    const world = new World(this.state, (event) => this.live.publish(event));
    const operator = this.state.accounts.add("Support", { id: world.dice.id("acct"), developer: true });
    seedCustomers(world, operator);
    seedTraffic(world);
    seedBroadcasts(world, operator);
    return { world, catchUp: followOwnTraders(world) };
  }
}

function somethingHappens(world: World): void {
  const { dice } = world;
  const account = dice.pick(
    [...world.habits.keys()].slice(0, CUSTOMERS).filter(({ status }) => status === "active"),
  );
  if (dice.chance(0.04)) noteFailure(world, account, world.now);
  else if (dice.chance(0.12)) world.mail(account, "weekly_summary", world.now, "sent");
  else if (dice.chance(0.05))
    world.book(account, "checkout_created", world.now, { actor: { kind: "account", id: account.id } });
  else noteActivity(world, account, dice.pick(ACTIVITY_TYPES), someTrade(world), {});
}
