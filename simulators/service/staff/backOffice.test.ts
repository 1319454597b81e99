/*
 * Checks the staff reports and one staff action against a single service state that the tests
 * share. The first test plants a trade and a posted clip for one trader, then follows them through
 * the account detail, the clip list and the removal.
 */
import { expect, test } from "vitest";
import type { CreateClipRequest } from "#contract/service/clips.ts";
import type { CloudClip } from "../library/clipLibrary.ts";
import { ServiceState } from "../state.ts";
import { act } from "./actions.ts";
import { accountDetail } from "./reports/accountDetail.ts";
import { clipsOverview, listClips } from "./reports/clips.ts";
import { listErrors } from "./reports/errors.ts";
import { eventsOverview } from "./reports/events.ts";
import { sum } from "./reports/query.ts";
import { iso } from "./world/world.ts";

const state = new ServiceState();
const trader = state.accounts.add("Trader");
/**
 * Reading world seeds the customers and catches up once. The tests keep this reference and do not
 * pass the getter again, so later changes need an explicit catchUp.
 */
const { world } = state.backOffice;

test("what a real trader does stands beside the made-up customers, and staff can take the clip down", () => {
  const trade = { ticker: "NQ", direction: "long", pnl: 42 };
  const captured_at = state.clock.iso();
  state.activity.push({
    event_id: "e",
    type: "trade_exited",
    clip_id: "c",
    trade,
    expected_account_id: trader.id,
    occurred_at: captured_at,
  });
  const clip = state.clips.add(trader, {
    id: "c",
    symbol: "NQ",
    pnl: { proven: true },
    captured_at,
  } as CreateClipRequest);
  // The size given here is the 5 bytes that the account detail must report.
  clip.post = { posted_at: captured_at, video: { size: 5, path: "gone" } } as CloudClip["post"];
  state.backOffice.catchUp();

  expect(accountDetail(world, trader)).toMatchObject({
    activity: [{ type: "trade_exited", trade }],
    clips: { posted: 1, bytes: 5 },
  });
  expect(listClips(world, new URLSearchParams("account=@trader"))).toMatchObject({
    rows: [{ clip_id: "c" }],
  });
  act(world, trader, trader, { action: "unpost_clip", clip_id: "c", reason: "asked" });
  expect(state.postsOf(trader)).toEqual([]);
});

test.each(["hour", "day", "week", "month"])("a chart by the %s adds up to its summary", (bucket) => {
  // Forty days are longer than any month, so even the coarsest bucket has to split the window. An
  // entry dropped or counted twice at a bucket's edge would break the sums.
  const window = () => new URLSearchParams({ bucket, from: iso(world.now - 40 * 86_400_000) });
  const [events, clips] = [eventsOverview(world, window()), clipsOverview(world, window())];
  expect(sum(events.series, ({ values }) => values.activity)).toBe(events.summary.by_source.activity);
  expect(sum(clips.series, ({ values }) => values.posted)).toBe(clips.summary.posted_in_range);
});

test("a filter that only another route knows is refused, not ignored", () => {
  // The call sits in a function so that expect can catch what it throws.
  expect(() => listErrors(world, new URLSearchParams("symbol=NQ"))).toThrow("The request is not valid.");
});
