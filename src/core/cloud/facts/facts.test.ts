/*
 * Checks what the cloud is told about a clip: the create request, the metadata with its events,
 * and the comparison that decides whether a cloud record still matches. Most cases start from one
 * plain clip and change a few fields. The later tests follow events from levels and markers
 * through merging and editing to the clock of the uploaded file.
 */
import { homedir } from "node:os";
import { expect, test } from "vitest";
import { tradeFacts } from "#core/account/activity/activityFacts.ts";
import { rawClip } from "#core/library/testing/clips.ts";
import type { ClipRecord, PnlUnit } from "#model/clip.ts";
import { NO_SYMBOL } from "#model/trade.ts";
import { totalsOf, withOnly } from "#model/trades.ts";
import { portableClipMetadata } from "../project/recipe.ts";
import { deriveClipEvents } from "./clipEvents.ts";
import { toPutClipMetadataRequest } from "./clipMetadata.ts";
import { cloudFactsMatch, toCreateClipRequest } from "./clipRequests.ts";
import { factsOwed } from "./mergedFacts.ts";

/** As clips in libraries up to schema 4 have it. */
const STORED_ESTIMATE =
  "The result is estimated: what a part of the position had made could not be read before it was closed.";

const detection = { source: "tradingview-position-label" } as const;
/**
 * A result of 100 USD with a detection from the chart, which makes it proven. Cases override
 * single fields to take that proof or the figure away.
 */
const clip = (fields: Partial<ClipRecord> = {}) =>
  rawClip({ id: "c", pnl: 100, pnlUnit: "USD", detection, ...fields });

// The P&L is proven only if the chart gave it in a unit the service knows and nothing marks it as
// estimated. A missing amount keeps its unit and currency but is not proven. The stored sentence
// has to be recognised word for word, as older libraries hold it.
test.each([
  [{}, { amount: 100, unit: "currency", currency: "USD", proven: true }],
  [{ pnlUnit: "PIPS" }, { amount: 100, unit: "unknown", currency: null, proven: false }],
  [
    { pnlUnit: "TICKS", detection: undefined },
    { amount: 100, unit: "ticks", currency: null, proven: false },
  ],
  [
    { detection: { ...detection, evidence: [STORED_ESTIMATE] } },
    { amount: 100, unit: "currency", currency: "USD", proven: false },
  ],
  [{ pnl: undefined }, { amount: null, unit: "currency", currency: "USD", proven: false }],
] satisfies [Partial<ClipRecord>, object][])("the P&L of %o", (fields, pnl) => {
  expect(toCreateClipRequest(clip(fields), "1.0.0").pnl).toEqual(pnl);
});

test("a ticker that was not read is not sent", () => {
  // The placeholder is text and would pass for a ticker if it were sent as it is.
  const unread = clip({ symbol: NO_SYMBOL });
  expect(toCreateClipRequest(unread, "1").symbol).toBeNull();
  expect(toPutClipMetadataRequest(unread, { appVersion: "1", uploaded: "raw" }).observed).toMatchObject({
    symbol: null,
    instrument: null,
  });
  expect(tradeFacts(unread, "closed").ticker).toBeNull();
  // This one may be drawn.
  expect(portableClipMetadata(unread, "clean").symbol).toBe("—");
});

test("a merged clip has the names of its trades, and no side or size of its own", () => {
  // The symbol doubles as the clip id, so different symbols are different trades.
  const part = (symbol: string, offsetSeconds: number) => ({
    ...{ ...clip(), symbol, clipId: symbol, offsetSeconds, timeline: [] },
  });
  const mergeOf = (...symbols: string[]) => ({
    mergedAt: "",
    join: "copy" as const,
    parts: symbols.map((symbol, index) => part(symbol, index * 30)),
  });
  const takeProfit = { value: 600, unit: "USD" as const };
  // The merged clip has a size and a take profit of its own here. They must still come out as
  // null, because they cannot be those of two trades.
  const merged = clip({ merge: mergeOf("ES1!", "NQ1!"), quantity: 2, takeProfit, pnl: -231.14 });
  expect(toCreateClipRequest(merged, "1")).toMatchObject({
    symbol: "ES1! + NQ1!",
    direction: "unknown",
    pnl: { amount: -231.14 },
  });
  expect(toPutClipMetadataRequest(merged, { appVersion: "1", uploaded: "raw" }).observed).toMatchObject({
    ...{ symbol: "ES1! + NQ1!", side: "unknown", quantity: null, take_profit: null, instrument: null },
  });
  // The five names take 37 characters joined, over the limit of 32. With 4 kept for the ending, 28
  // are left: four names need 29, so the fourth goes too, and three remain.
  const many = clip({ merge: mergeOf("MES1!", "MNQ1!", "MCL1!", "MGC1!", "M2K1!") });
  expect(toCreateClipRequest(many, "1").symbol).toBe("MES1! + MNQ1! + MCL1! + …");
  // A name that was typed in replaces the list of tickers, but gives the clip no side.
  const named = { ...merged, symbol: "MONDAY", symbolEditedAt: "2026-01-02T11:00:00.000Z" };
  expect(toCreateClipRequest(named, "1")).toMatchObject({ symbol: "MONDAY", direction: "unknown" });
});

test("a merged clip is named after all of its trades again once its video shows more than one held since an earlier day", () => {
  const part = (id: string, day: number) => ({
    ...{ ...clip(), clipId: id, symbol: id, offsetSeconds: day * 30, timeline: [] },
    openedAt: `2026-01-0${day}T15:00:00.000Z`,
    closedAt: `2026-01-0${day}T15:10:00.000Z`,
  });
  // The first trade was opened on the 5th by its own clip but held since the 2nd, so its day
  // depends on which of the two dates is used.
  const parts = [{ ...part("ES1!", 5), heldSince: "2026-01-02T15:00:00.000Z" }, part("NQ1!", 6)];
  const merged = clip({ merge: { mergedAt: "", join: "copy", parts }, ...totalsOf(parts) });
  // The record is made from the clip narrowed to one trade, while the facts owed are worked out
  // from the whole clip. The symbol must therefore be among what is owed.
  const record = toCreateClipRequest(withOnly(merged, ["ES1!"]), "1");
  expect(factsOwed(record, merged, merged)).toMatchObject({ symbol: "ES1! + NQ1!" });
});

test("a position that was held over two recordings and added to has one size and its latest levels when these are merged", () => {
  // Both parts carry the same clip id, which makes them one trade. That is why the merged clip has
  // a side, a size and levels here, unlike one with two trades.
  const held = (quantity: number, closedAt: string, target: number) => ({
    ...{ ...clip(), clipId: "friday", offsetSeconds: 0, timeline: [], quantity, closedAt },
    takeProfit: { value: target, unit: "USD" as const },
  });
  const parts = [held(2, "2026-01-02T21:00:00.000Z", 300), held(5, "2026-01-05T15:00:00.000Z", 900)];
  // The merged clip is given the figures of the earlier part, 2 contracts and a target of 300. The
  // expected 5 and 900 can thus come only from the later part.
  const [{ quantity, takeProfit }] = parts as [(typeof parts)[0]];
  const merged = clip({ quantity, takeProfit, merge: { mergedAt: "", join: "copy", parts } });
  expect(toPutClipMetadataRequest(merged, { appVersion: "1", uploaded: "raw" }).observed).toMatchObject({
    ...{ side: "long", quantity: 5, take_profit: { amount: 900 } },
  });
});

test.each([
  "/ES",
  "C:/x",
  "a~/b",
  "file:x",
  "a\\b",
  "x/home/y",
  "ES.MOV",
  `in ${homedir()} here`,
  "x:vault:y",
])("the symbol %s never leaves this computer", (symbol) => {
  // The manifest path is set so that the last symbol in the table contains a path of this very
  // clip.
  const local = clip({ symbol, manifestPath: ":vault:" });
  // The message may show bullets, or six characters and a length, but not the whole value, since
  // an error can end up in a log.
  const message = expect.stringMatching(/^CloudClip DTO would carry a local [^:]+: (•+|.{6}…\(\d+ chars\))$/);
  const refusal = expect.objectContaining({
    message: expect.stringContaining("ticker"),
    cause: expect.objectContaining({ message }),
  });
  // Both requests carry the symbol, and both must refuse by throwing instead of sending a
  // shortened or emptied one.
  expect(() => toCreateClipRequest(local, "1")).toThrow(refusal);
  expect(() => toPutClipMetadataRequest(local, { appVersion: "1", uploaded: "raw" })).toThrow(refusal);
});

// The symbol is not compared, times are compared as instants whatever their offset, and the
// currency is trimmed and put in capitals. Amounts may differ by a billionth of their size: for
// 100 that is 0.0000001, so 100.00000001 matches and 100.01 does not.
test.each([
  [{ symbol: " EUR/USD ", opened_at: "2126-03-02T15:30:00+01:00" }, true],
  [{ pnl: { amount: 100.00000001, unit: "currency", currency: "usd ", proven: true } }, true],
  [{ pnl: { amount: 100.01, unit: "currency", currency: "USD", proven: true } }, false],
  [{ pnl: null }, false],
  [{ direction: "unknown" }, false],
  [{ closed_at: null }, false],
])("a cloud record with %o matches: %s", (difference, matches) => {
  const local = clip({ symbol: "EUR/USD" });
  expect(cloudFactsMatch({ ...toCreateClipRequest(local, "1"), ...(difference as object) }, local)).toBe(
    matches,
  );
});

test("a level is set, drifts into a move, changes its unit, goes and comes back", () => {
  const readings: ([number, PnlUnit] | null)[] = [
    [100, "USD"],
    [100.2, "USD"],
    [100.3, "USD"],
    [100.3, "PIPS"],
    null,
    [600, "USD"],
  ];
  // The index serves as the time in seconds. The order is reversed afterwards to show that samples
  // need not arrive sorted.
  const levelTimeline = readings
    .map((level, atSeconds) => ({
      atSeconds,
      ...(level && { takeProfit: { value: level[0], unit: level[1] } }),
    }))
    .reverse();
  // With a tick of 0.25, the step to 100.2 gives no event. The next is measured from 100, not from
  // 100.2, and its 0.3 is a move. The change to pips is one as well, though the number stays at
  // 100.3.
  const events = deriveClipEvents({ levelTimeline, tickSize: 0.25 });
  expect(
    events.map((event) => [event.at_seconds, event.kind, event.from_amount, event.amount, event.unit]),
  ).toEqual([
    [0, "take_profit_set", null, 100, "currency"],
    [2, "take_profit_moved", 100, 100.3, "currency"],
    [3, "take_profit_moved", 100.3, 100.3, "unknown"],
    [4, "take_profit_cleared", 100.3, null, "unknown"],
    [5, "take_profit_set", null, 600, "currency"],
  ]);
  expect(events.slice(3).map(({ label }) => label)).toEqual([
    "Take profit removed",
    "Take profit set at +$600.00",
  ]);
});

// A missing result means a position still open only where other readings exist: with an empty
// timeline the exit stays, as nothing tells otherwise. A clip that continues an earlier one leaves
// the entry to that one.
test.each<[string, Partial<ClipRecord>, string[]]>([
  ["from entry to exit", {}, ["entry", "exit"]],
  ["that stays open after its recording", { pnl: undefined }, ["entry"]],
  ["whose P&L was never read", { pnl: undefined, pnlTimeline: [] }, ["entry", "exit"]],
  ["that an earlier clip shows, too", { continuesClipId: "before" }, ["exit"]],
])("a position %s has these events", (_, fields, kinds) => {
  const markers = (["entry", "exit"] as const).map((type, index) => ({
    ...{ id: type, type, label: type, offsetSeconds: 5 + index * 10 },
  }));
  const recorded = clip({
    durationSeconds: 15,
    markers,
    pnlTimeline: [{ atSeconds: 9, pnl: 40, unit: "USD" }],
    ...fields,
  });
  const { events } = toPutClipMetadataRequest(recorded, { appVersion: "1", uploaded: "raw" });
  expect(events.map(({ kind }) => kind)).toEqual(kinds);
});

test("in a merged clip each trade sets levels of its own, and goes on with them where the clip shows it again", () => {
  const facts = {
    symbol: "ES",
    side: "long",
    quantity: 1,
    openedAt: "",
    closedAt: "",
    timeline: [],
  } as const;
  const part = (clipId: string, offsetSeconds: number) => ({
    ...facts,
    ...{ clipId, offsetSeconds, durationSeconds: 30, timeline: [] },
  });
  // The first trade is shown from 0 to 30 and again from 60 to 90, with the second one between.
  // Each sample falls on the start of a span, so the test also covers which side of a boundary it
  // belongs to.
  const parts = [part("first", 0), part("second", 30), part("first", 60)];
  const levelTimeline = [-200, -300, -100].map((value, index) => ({
    atSeconds: index * 30,
    stopLoss: { value, unit: "USD" as const },
  }));
  const merged = clip({ levelTimeline, merge: { mergedAt: "", parts, join: "copy" } });
  const { events } = toPutClipMetadataRequest(merged, { appVersion: "1", uploaded: "raw" });
  // On a single timeline the sample at 30 would be a move from -200. Followed per trade, -300 is a
  // first level, and -100 moves the -200 that the first trade had before.
  expect(events.map(({ at_seconds, label }) => `${at_seconds} ${label}`)).toEqual([
    "0 Stop loss set at -$200.00",
    "30 Stop loss set at -$300.00",
    "60 Stop loss moved to -$100.00",
  ]);

  // The export plays just the second trade, so its level at 30 lies at 0 in that file and has no
  // earlier amount.
  const played = { segments: [{ start: 30, end: 60, speed: 1, kind: "exit" }] } as ClipRecord["lastExport"];
  const cut = withOnly({ ...merged, lastExport: played }, ["second"]);
  expect(toPutClipMetadataRequest(cut, { appVersion: "1", uploaded: "export" }).events).toMatchObject([
    { at_seconds: 0, label: "Stop loss set at -$300.00", from_amount: null },
  ]);
});

/** An edit that was made after the last export. */
const CUT_LATER = {
  sourceDurationSeconds: 60,
  estimatedDurationSeconds: 5,
  segments: [{ start: 25, end: 30, speed: 1, kind: "exit" as const }],
  overlays: [],
};

test.each([
  ["raw", ["0 Entered the trade", "15 Added to the position", "30 Exited"]],
  ["export", ["15 Exited"]],
] as const)("events lie on the clock of the uploaded %s file", (uploaded, expected) => {
  // The entry lies before the recording starts and is clamped to 0 in the raw file. The setup
  // marker has no label and gives no event in either file.
  const markers = Object.entries({ entry: -2, setup: 1, add: 15, exit: 30 }).map(([type, offsetSeconds]) => ({
    id: type,
    type: type as "entry",
    offsetSeconds,
    label: "",
  }));
  // The addition at 15 falls into the gap between the segments and is dropped. The exit at 30
  // comes after 10 seconds of the first segment and 10 more at double speed: 10 + 10 / 2 = 15.
  const segments = [
    { start: 0, end: 10, speed: 1, kind: "entry" as const },
    { start: 20, end: 40, speed: 2, kind: "exit" as const },
  ];
  // The user's edit differs from what was exported. Events must follow the segments of the last
  // export, as that is the file the cloud holds.
  const edited = clip({
    markers,
    autoEdit: { sourceDurationSeconds: 60, estimatedDurationSeconds: 20, segments },
    userEdit: { ...CUT_LATER, updatedAt: "2026-01-02T11:00:00.000Z" },
    lastExport: { segments } as ClipRecord["lastExport"],
  });
  const { events, observed } = toPutClipMetadataRequest(edited, { appVersion: "1", uploaded });
  expect(events.map(({ at_seconds, label }) => `${at_seconds} ${label}`)).toEqual(expected);
  expect(observed.instrument).toMatchObject({
    kind: "futures",
    root: "ES",
    point_value: 50,
    tick_size: 0.25,
  });
});
