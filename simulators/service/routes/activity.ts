/*
 * Takes in activity events from the application and appends them to the shared activity list,
 * where the market bars later look for a trade's entry price.
 */
import { z } from "zod";
import { activityEventSchema } from "#contract/service/account.ts";
import { parse, Refusal } from "../refusal.ts";
import type { Servers } from "../server.ts";

const eventSchema = activityEventSchema.extend({
  occurred_at: z.iso.datetime(),
  app_version: z.string(),
  platform: z.string(),
});

/** What traders did. An event counts once, however much later it comes again. */
export function activityRoutes({ api, state }: Servers): void {
  api.post("/v1/me/activity", (request) => {
    const account = state.activeCaller(request);
    const event = parse(eventSchema, request.body);
    // Checked before anything is stored, so an event made under one account is not recorded while
    // another is signed in.
    if (event.expected_account_id !== account.id)
      throw new Refusal(409, "conflict", "The event belongs to another account.", {
        fields: [{ field: "expected_account_id", message: "is not the signed-in account" }],
      });
    return state.keys.once(account, request, () => {
      // Even under a new request key, a known event_id adds nothing and answers duplicate: true.
      const duplicate = state.activity.some(({ event_id }) => event_id === event.event_id);
      if (!duplicate) state.activity.push(event);
      return { duplicate };
    });
  });
}
