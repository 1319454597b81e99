import type { FastifyRequest } from "fastify";
import type { ActivityEvent } from "#contract/service/account.ts";
import type { PublicClip } from "#contract/service/clips.ts";
import { type Account, Accounts } from "./accounts.ts";
import { ServiceClock } from "./clock.ts";
import { IdempotencyKeys } from "./idempotency.ts";
import { ClipLibrary, publicClipOf } from "./library/clipLibrary.ts";
import { ObjectStore } from "./library/objectStore.ts";
import { Refusal } from "./refusal.ts";
import { RenderJobs } from "./renders/renderJobs.ts";
import { Sessions } from "./sessions.ts";

/** What the service knows of those who really use it, without the customers that are made up for the staff console. */
export class Records {
  readonly clock = new ServiceClock();
  readonly accounts = new Accounts(this.clock);
  readonly sessions = new Sessions(this.clock);
  readonly keys = new IdempotencyKeys(this.clock);
  /** The rules for sign-in codes that are handed out from now on. */
  readonly deviceCodes = { lifetimeSeconds: 600, intervalSeconds: 2 };
  /** In the order of arrival, each event once. */
  readonly activity: ActivityEvent[] = [];
  /** Known once the servers listen. */
  readonly origins = { api: "", site: "" };
  readonly storage = new ObjectStore(this.clock, this.origins);
  readonly clips = new ClipLibrary(this.clock, this.storage);
  readonly renders = new RenderJobs(this.clock, this.storage, this.clips);

  /** What the account has posted, newest first. */
  postsOf(account: Account): PublicClip[] {
    return this.clips.postedBy(account).map((clip) => publicClipOf(clip, this.origins.site));
  }

  /** Who asks; a request without a good token is refused. */
  caller(request: FastifyRequest): Account {
    return this.sessions.of(request).account;
  }

  /** As `caller`, but an account that is incomplete or locked is refused, too. */
  activeCaller(request: FastifyRequest): Account {
    const account = this.caller(request);
    assertActive(account);
    return account;
  }
}

export function assertActive({ status }: Account): void {
  if (status === "pending_email") throw new Refusal(403, "email_unverified", "The address is not verified.");
  if (status === "pending_profile")
    throw new Refusal(403, "profile_incomplete", "The profile is not complete.");
  if (status !== "active") throw new Refusal(403, "forbidden", `The account is ${status}.`);
}
