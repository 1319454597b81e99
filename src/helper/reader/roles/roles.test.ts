import { expect, test } from "vitest";
import { parseLabel } from "../rows/labels.ts";
import type { Row } from "../rows/rowReader.ts";
import { assignRoles } from "./roles.ts";

const [BLUE, GREEN, ORANGE, RED] = [0xff6229, 0x819908, 0x0098ff, 0x4536f2];
const BOX = { left: 0, top: 0, right: 0, bottom: 0 };

/** A cell in brackets is filled with the line's colour. */
function row(y: number, colour: number, style: "solid" | "dashed", ...written: string[]): Row {
  const cells = written.map((cell) => {
    const isFilled = cell.startsWith("[");
    const text = cell.replace(/[[\]]/g, "");
    return { ...BOX, text, isFilled, ground: isFilled ? colour : 0, confidence: 1, isSure: true, middle: y };
  });
  const line = { y, colour, ground: 0, isSolid: style === "solid", left: 0, length: 500 };
  return { ...BOX, line, cells, label: parseLabel(cells.map(({ text }) => text)) };
}

/** One point for each pixel, down from this price. */
function axisFrom(high: number, current?: number) {
  const [priceAt, yOf] = [(y: number) => high - y, (price: number) => high - price];
  const tags = current ? [{ price: current, y: yOf(current), ground: 0 }] : [];
  const scale = { ticks: [], tags, textHeight: 9, step: 30, toleranceAt: () => 2, priceAt, yOf };
  return { left: 900, right: 960, top: 0, bottom: 600, ...scale };
}

const target = row(100, GREEN, "dashed", "2", "+500 USD");
const stop = row(300, ORANGE, "dashed", "2", "-200 USD");
const rolesOf = (...scans: Row[][]) => {
  let roles = assignRoles([], []);
  for (const rows of scans) roles = assignRoles(rows, roles.entries);
  return [roles.position?.size, roles.takeProfit?.amount, roles.stopLoss?.amount];
};
const NOTHING = [undefined, undefined, undefined];

test.each([
  ["a position between its levels", [target, row(200, RED, "dashed", "2", "-5 USD"), stop], [2, 500, -200]],
  ["a position with a button", [row(200, BLUE, "solid", "TP", "[2]", "+5 USD"), stop], [2, undefined, -200]],
  [
    "a stop in profit",
    [row(200, BLUE, "solid", "[2]", "+90 USD"), row(180, ORANGE, "dashed", "2", "+40 USD")],
    [2, undefined, 40],
  ],
  ["a short in words", [row(200, RED, "solid", "Short 3", "+5 USD")], [-3, undefined, undefined]],
  ["a gain drawn like a target, beside a stop", [row(200, GREEN, "dashed", "+2", "+5 USD"), stop], NOTHING],
  [
    "gains written without a plus",
    [row(100, GREEN, "dashed", "TP 500 pts", "[2]"), row(200, BLUE, "solid", "5 pts", "[2]")],
    [2, 500, undefined],
  ],
  [
    "a position beside an order that it cannot be the stop of",
    [row(200, RED, "dashed", "-2", "-5 USD"), row(300, BLUE, "solid", "[2]", "Buy Limit")],
    [-2, undefined, undefined],
  ],
  [
    "a drawing that is called a target",
    [row(200, GREEN, "solid", "[2]", "-5 USD"), stop, row(400, GREEN, "dashed", "Target 2", "+1.50%")],
    [2, undefined, -200],
  ],
  [
    "a stop beside a position whose size is not read",
    [row(200, BLUE, "solid", "[2?]", "-5 USD"), row(300, ORANGE, "solid", "2", "-200 USD")],
    NOTHING,
  ],
  [
    "a target whose thousands look like a size",
    [row(100, GREEN, "dashed", "TP 3 375.00 USD"), row(200, BLUE, "solid", "Long 25", "+400 USD")],
    [25, undefined, undefined],
  ],
  [
    "a target whose name has a cell of its own, as the position's size has",
    [row(100, GREEN, "dashed", "[TP]", "3 375.00 USD"), row(200, BLUE, "solid", "[Long 25]", "+400 USD")],
    [25, 3375, undefined],
  ],
  ["a size that has lost its minus", [row(50, RED, "solid", "[2]", "+5 USD"), target], NOTHING],
  ["a row in a list of quotes", [row(200, 0x303030, "solid", "ES", "199.87", "+0.10%")], NOTHING],
  ["an order with its levels", [target, row(200, BLUE, "solid", "[2]", "Buy Limit"), stop], NOTHING],
  [
    "the target of an order, drawn like a position",
    [row(50, BLUE, "solid", "[2]", "Sell Limit"), row(300, BLUE, "solid", "2", "+500 USD")],
    NOTHING,
  ],
  ["a target alone", [target], NOTHING],
  ["a target in brackets alone", [row(100, GREEN, "dashed", "2", "($500.00)")], NOTHING],
  ["a target too near to its entry to gain a cent", [row(100, GREEN, "dashed", "2", "+0.00 USD")], NOTHING],
  ["a red stop alone", [row(300, RED, "dashed", "2", "-200 USD")], NOTHING],
  ["a drawing's measure", [row(200, BLUE, "solid", "0.5", "50%")], NOTHING],
])("%s", (_, rows, expected) => {
  expect(rolesOf(rows)).toEqual(expected);
});

test("a position that looks like a level shows itself by its moving amount; a level that is dragged does not", () => {
  expect(rolesOf([target], [row(100, GREEN, "dashed", "2", "+510 USD")])[0]).toBe(2);
  expect(rolesOf([target], [row(90, GREEN, "dashed", "2", "+510 USD")])).toEqual(NOTHING);
});

test("a position's amount also moves while a running price moves the whole scale", () => {
  const first = assignRoles([target], [], { axis: axisFrom(6000) });
  const next = (y: number) =>
    assignRoles([row(y, GREEN, "dashed", "2", "+510 USD")], first.entries, { axis: axisFrom(6040) });
  expect([first, next(140), next(130)].map(({ position }) => position?.size)).toEqual([
    undefined,
    2,
    undefined,
  ]);
});

test("the stop of an order that is dragged is no position", () => {
  const dragged = (y: number) => [
    row(y, BLUE, "solid", "[2]", "Buy Limit"),
    row(300, RED, "dashed", "-2", `-${300 - y} USD`),
  ];
  expect(rolesOf(dragged(200))).toEqual(NOTHING);
  expect(rolesOf(dragged(200), dragged(180))).toEqual(NOTHING);
});

test("a level stays one when its position has left the view", () => {
  const level = row(100, RED, "solid", "[-2]", "+500 USD");
  expect(rolesOf([level, row(200, BLUE, "solid", "[2]", "+5 USD")], [level], [level])).toEqual(NOTHING);
});

test.each([
  ["a gain", 5900, { value: 10_000, unit: "USD" }],
  ["a loss", 5700, { value: -10_000, unit: "USD" }],
  ["unknown without a current price", undefined, { unit: undefined }],
])("an amount in plain brackets is %s", (_, current, expected) => {
  const axis = axisFrom(6000, current);
  const rows = [row(200, BLUE, "solid", "Long 2 ($10,000.00)")];
  expect(assignRoles(rows, [], { axis, symbol: "ES1!" }).position?.label.amount).toMatchObject(expected);
});

test.each([
  ["a loss where gains have none", ["$40.00", "($25.00)"], -25],
  ["a gain where losses have them with a minus", ["(-$25.00)", "($0.00)", "($10.00)"], 10],
  ["unknown where both have been seen without", ["$40.00", "-$25.00", "($10.00)"], undefined],
  ["unknown when one may be the label's round end", ["$40.00", "$38.00)"], undefined],
])("an amount in brackets too small for the prices to tell is %s", (_, amounts, expected) => {
  let brackets: number | undefined;
  const told = amounts.map((amount) => {
    const roles = assignRoles([row(200, BLUE, "solid", "[Long 2]", amount)], [], { brackets });
    brackets = roles.brackets;
    return roles.position?.label.amount;
  });
  expect(told.at(-1)?.unit && told.at(-1)?.value).toBe(expected);
});

test.each([
  [
    "a balance is no position, and stays none when it moves",
    BLUE,
    [5700, 5700],
    ["23 751 USD", "23 752 USD"],
    [],
  ],
  ["a red gain is a short's, and no long's", RED, [5799, 5798], ["[2 +100 USD]", "[2 +200 USD]"], []],
  [
    "a red loss is a short's where the price has risen",
    RED,
    [5830, 5840],
    ["[2 -3000 USD]", "[2 -4000 USD]"],
    [],
  ],
  ["a red loss is a long's otherwise", RED, [5799, 5770], ["[2 -100 USD]", "[2 -3000 USD]"], [2, 2]],
])("%s", (_, colour, prices, written, expected) => {
  let roles = assignRoles([], []);
  const sizes = prices.map((price, scan) => {
    const rows = [row(200, colour, "solid", written[scan]!)];
    roles = assignRoles(rows, roles.entries, { axis: axisFrom(6000, price), symbol: "ES1!" });
    return roles.position?.size;
  });
  expect(sizes.filter(Boolean)).toEqual(expected);
});

test("a position far in profit is no target of its own stop, which stands so near", () => {
  const rows = [row(200, BLUE, "solid", "[1]", "+10000 USD"), row(250, ORANGE, "solid", "1", "-2500 USD")];
  const { position, stopLoss } = assignRoles(rows, [], { axis: axisFrom(6000, 5800) });
  expect([position?.amount, stopLoss?.amount]).toEqual([10_000, -2500]);
});

test("while the open position is out of sight, another row is one only once its amount moves", () => {
  const hidden = { isHeldOutOfSight: true };
  const first = assignRoles([row(200, BLUE, "solid", "[2]", "-200 USD")], [], hidden);
  const next = assignRoles([row(200, BLUE, "solid", "[2]", "-190 USD")], first.entries, hidden);
  expect([first.position?.size, next.position?.size]).toEqual([undefined, 2]);
});

test("a position is followed, and not its stop-loss, whose line is so near that it is taken for the position's", () => {
  const position = (amount: number) => row(200, BLUE, "solid", "[-2]", `+${amount} USD`);
  const { entries } = assignRoles([position(90)], []);
  const rows = [row(200, BLUE, "solid", "2", "-10 USD"), position(96)];
  expect(assignRoles(rows, entries, { isOfHeld: () => true }).position?.size).toBe(-2);
});

test("a row over the open position's is its stop-loss, until its amount moves", () => {
  const over = { isOverHeld: () => true };
  const turned = (amount: number) => [row(200, BLUE, "solid", "[-2]", `+${amount} USD`)];
  let roles = assignRoles(turned(0), [], over);
  const sizes = [8, 8, 9].map((amount) => {
    roles = assignRoles(turned(amount), roles.entries, over);
    return roles.position?.size;
  });
  expect([assignRoles(turned(0), [], over).position, ...sizes]).toEqual([undefined, -2, -2, -2]);
});

test("a position that has turned is none of its own levels where the prices speak for it", () => {
  const rows = [row(200, BLUE, "solid", "[-2]", "+0 USD")];
  const setting = { isOverHeld: () => true, axis: axisFrom(6000, 5801), symbol: "ES1!" };
  expect(assignRoles(rows, [], setting).position?.size).toBe(-2);
});

test("where each order is a position of its own, one of them is followed until it is gone", () => {
  const [first, second] = [0, 1].map(
    (which) => (amount: number) =>
      row(200 + which * 60, BLUE, "solid", which ? "[0.1]" : "[0.2]", `${which ? "-" : "+"}${amount} USD`),
  );
  const isOfHeld = ({ line }: Row) => line.y === 200;
  const scans = [
    [[first!(5)], {}],
    [[second!(3), first!(6)], { isOfHeld }],
    [[second!(4), first!(7)], { isOfHeld }],
    [[second!(5), first!(8)], { isOfHeld }],
    [[second!(6)], { isOfHeld }],
    [[second!(7)], {}],
  ] as const;
  let roles = assignRoles([], []);
  const sizes = scans.map(([rows, setting]) => {
    roles = assignRoles([...rows], roles.entries, setting);
    return roles.position?.size;
  });
  expect(sizes).toEqual([0.2, 0.2, 0.2, 0.2, undefined, 0.1]);
});
