import { describe, expect, test } from "vitest";
import { type PositionUpdate, TradeEngine } from "./tradeEngine.ts";

const read = (position: number, more: Partial<PositionUpdate> = {}): PositionUpdate => ({
  symbol: " es1! ",
  position,
  timestamp: 1000,
  ...more,
});

test("a trade from its entry over every kind of change to its close", () => {
  const engine = new TradeEngine();
  const results = [1, 3, 2, -2, -0].map((position) => engine.ingestPosition(read(position)));
  const events = results.flatMap((result) => result.events);
  expect(events.map(({ type, direction, quantity }) => [type, direction, quantity])).toEqual([
    ["entry", "long", 1],
    ["add", "long", 2],
    ["partial", "long", 1],
    ["reversal", "short", 2],
    ["close", "short", 2],
  ]);
  expect(events.map(({ positionBefore, positionAfter }) => [positionBefore, positionAfter])).toEqual([
    [0, 1],
    [1, 3],
    [3, 2],
    [2, -2],
    [-2, 0],
  ]);
  expect(results.at(-1)?.closedSessions[0]).toMatchObject({
    symbol: "ES1!",
    direction: "long",
    currentDirection: "short",
    status: "closed",
    maxQuantity: 3,
    currentQuantity: 0,
    closeReason: "position-flat",
  });
  expect(engine.ingestPosition(read(0)).events).toEqual([]);
});

test("a trade that began without a name takes the first one that is read, and no other", () => {
  const engine = new TradeEngine();
  const symbols = ["UNKNOWN", "UNKNOWN", "NQ1!", "NG1!"].map(
    (symbol) => engine.ingestPosition(read(1, { symbol })).activeSession?.symbol,
  );
  expect(symbols).toEqual(["UNKNOWN", "UNKNOWN", "NQ1!", "NQ1!"]);
});

test("a change of a fraction is told as the chart would write it", () => {
  const engine = new TradeEngine();
  const changes = [0.1, 0.3, 0.2].flatMap((position) => engine.ingestPosition(read(position)).events);
  expect(changes.map(({ quantity }) => quantity)).toEqual([0.1, 0.2, 0.1]);
});

describe("a position that is back after a gap", () => {
  const back = (change: Partial<PositionUpdate>, position = 2) => {
    const engine = new TradeEngine();
    engine.ingestPosition(read(2, { price: 90, entryPriceTolerance: 5 }));
    return engine.ingestPosition(
      read(position, { price: 100, entryPriceTolerance: 8, afterAbsence: true, ...change }),
    );
  };

  test("beyond both tolerances is another trade", () => {
    const { events, symbol, activeSession } = back({ symbol: "NQ1!" });
    expect(events.map(({ type, price, closeReason }) => [type, price, closeReason])).toEqual([
      ["close", null, "replaced"],
      ["entry", 100, null],
    ]);
    expect([symbol, activeSession?.symbol]).toEqual(["NQ1!", "NQ1!"]);
  });

  test.each([
    ["beyond both tolerances, on the other side and in another instrument", { symbol: "NQ1!" }, -2],
    ["at the same price, but on the other side and in another instrument", { symbol: "NQ1!", price: 91 }, -2],
    ["just as it was, but in the instrument's micro contract", { symbol: "MES1!", price: 90 }, 2],
  ])("%s is another trade", (_, change, position) => {
    expect(back(change, position).events.map(({ type }) => type)).toEqual(["close", "entry"]);
  });

  test.each([
    ["exactly at the larger tolerance", { entryPriceTolerance: 10 }, 2, []],
    ["without a gap", { afterAbsence: false }, 3, ["add"]],
    ["without a tolerance", { entryPriceTolerance: null }, 2, []],
    ["under a misread symbol", { price: 91, symbol: "E51!" }, 2, []],
    ["on the other side", {}, -2, ["reversal"]],
  ])("%s is the same trade", (_, change, position, types) => {
    const { events, activeSession } = back(change, position);
    expect(events.map(({ type }) => type)).toEqual(types);
    expect(activeSession?.id).toBe("session-1000-1");
  });
});

test("the observed entry price follows only readings that were measured", () => {
  const engine = new TradeEngine();
  engine.ingestPosition(read(1, { price: 100 }));
  engine.ingestPosition(read(2, { price: 104 }));
  expect(engine.getObservedEntryPrice()).toBe(100);
  engine.ingestPosition(read(2, { price: 103, entryPriceTolerance: 1 }));
  expect(engine.getObservedEntryPrice()).toBe(103);
  engine.ingestPosition(read(0));
  expect(engine.getObservedEntryPrice()).toBeUndefined();
});

test.each([
  ["Trade symbol must not be empty", { symbol: " " }],
  ["Position must be a finite number", { position: Number.NaN }],
  ["Price must be a finite number when provided", { entryPriceTolerance: Number.POSITIVE_INFINITY }],
  ["Timestamp must be a finite number", { timestamp: Number.NaN }],
])("an invalid reading changes nothing: %s", (message, change) => {
  const engine = new TradeEngine();
  engine.ingestPosition(read(1));
  expect(() => engine.ingestPosition(read(0, change))).toThrow(message);
  expect(engine.getActiveSession()?.currentQuantity).toBe(1);
});

test("nobody outside can change a trade", () => {
  const engine = new TradeEngine();
  const { activeSession } = engine.ingestPosition(read(1));
  activeSession!.events.length = 0;
  expect(engine.getActiveSession()?.events).toHaveLength(1);
});

test("a reading without a time takes that of the engine's clock, and no id is used twice", () => {
  const engine = new TradeEngine(
    () => 7000,
    (kind) => ` ${kind} `,
  );
  const { activeSession } = engine.ingestPosition({ symbol: "ES1!", position: 1 });
  expect(activeSession).toMatchObject({ id: "session", openedAt: 7000 });
  expect(() => engine.ingestPosition({ symbol: "ES1!", position: 2 })).toThrow(
    "The id factory returned a duplicate id: event",
  );
});
