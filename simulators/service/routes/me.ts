/*
 * Reads the signed-in account and changes its two cloud switches, answering both requests with the
 * same view of it.
 */
import { z } from "zod";
import type { Me } from "#contract/service/account.ts";
import type { Account } from "../accounts.ts";
import { parse } from "../refusal.ts";
import type { Servers } from "../server.ts";

const preferencesSchema = z
  .strictObject({ cloud_sync_enabled: z.boolean(), cloud_rendering_enabled: z.boolean() })
  .partial();

/** Who is signed in, and what they have switched on. */
export function meRoutes({ api, state }: Servers): void {
  api.get("/v1/me", (request) => me(state.caller(request)));
  // The strict schema refuses other keys, so Object.assign can write nothing but the two switches
  // onto the live account. A switch left out keeps its value.
  api.patch("/v1/me/preferences", (request) =>
    me(Object.assign(state.activeCaller(request), parse(preferencesSchema, request.body))),
  );
}

function me(account: Account): Me {
  const { id, email, email_verified, developer, username, first_name, last_name, status } = account;
  // Fields are named one by one, which keeps the password out. A status other than the two pending
  // ones counts as complete.
  return {
    account: { id, email, email_verified, developer, username, first_name, last_name, status },
    onboarding: { state: status === "pending_email" || status === "pending_profile" ? status : "complete" },
    cloud: { sync_enabled: account.cloud_sync_enabled, retention_ends_at: account.retention_ends_at },
  };
}
