import type { PriceAxis } from "../axis/priceAxis.ts";
import { says } from "../rows/labels.ts";
import { type Entry, hasSameUnit, isGreen, isProfit, tellsSide } from "./entries.ts";

/** Which rows are the levels of a position, and what they say. */

export type Levels = Partial<Record<"takeProfit" | "stopLoss", Entry>>;

/** Gives an amount in plain brackets its sign. While nothing tells what they mean it has no unit, and is not reported. */
export function withSign<Kind extends Entry>(entry: Kind, sign = 0): Kind {
  const { amount } = entry.label;
  if (!amount.brackets || amount.value === 0) return entry;
  const value = Math.abs(amount.value) * (sign || -1);
  const unit = sign ? amount.unit : undefined;
  return { ...entry, amount: value, label: { ...entry.label, amount: { ...amount, value, unit } } };
}

/**
 * What plain brackets mean on this chart: 1 for a gain, -1 for a loss. Some charts write only losses in them, others
 * every amount, with a minus for a loss. So an amount without brackets, or one that the prices explain, tells.
 */
export function bracketsBy(position: Entry, before?: number): number | undefined {
  const { brackets, text } = position.label.amount;
  const told = brackets ? position.sign : text.includes("-") ? 1 : -1;
  return told ? (before === undefined || before === told ? told : 0) : before;
}

/** The side that a level speaks for: 1 where it gains above the position or loses below it. */
const sideOf = (level: Entry, position: Entry): number =>
  Math.sign(level.amount * (position.line.y - level.line.y));

export const hasLostItsMinus = (position: Entry, levels: Entry[]): boolean =>
  !tellsSide(position) &&
  levels.length > 0 &&
  levels.every((level) => level.label.amount.isSigned && sideOf(level, position) < 0);

export function isAttached(level: Entry, position: Entry, axis?: PriceAxis): boolean {
  if (level.label.amount.unit === undefined || level.isLive) return false;
  // A drawing may be called a target too.
  if (says(level.label, "target") && !hasSameUnit(level, position)) return false;
  if (level.size === undefined) return level.named !== undefined;
  const [size, whole] = [Math.abs(level.size), Math.abs(position.size!)];
  if (mayBeThousands(level) && !hasThousands(level, position) && size !== whole) return false;
  const isPart = hasSameUnit(level, position) && size <= whole;
  return level.named ? hasSameUnit(level, position) || size === whole : isPart && isProfit(level, axis);
}

/** Whether the size may really be the thousands of the amount, as in "TP 3 375.00 USD". */
const mayBeThousands = ({ row, label: { size, amount } }: Entry): boolean =>
  /^\d{3}(?!\d)/.test(amount.text) && row.cells[amount.cell]!.text.includes(`${size?.value} ${amount.text}`);

/** Whether it surely is: "TP" and "3 375.00 USD" have a cell each, on a chart that gives a size its own cell, too. */
const hasThousands = (level: Entry, { label: { size, amount } }: Entry): boolean =>
  mayBeThousands(level) &&
  size?.cell !== amount.cell &&
  level.label.words.length > 0 &&
  level.label.words.every(({ cell }) => cell !== level.label.amount.cell);

function withThousands({ size, ...level }: Entry): Entry {
  const { amount } = level.label;
  const [value, text] = [size! * 1000 + amount.value, `${size} ${amount.text}`];
  return { ...level, amount: value, label: { ...level.label, amount: { ...amount, value, text } } };
}

/** Of several targets the nearest counts. A stop may have been moved into profit. */
export function sortLevels(levels: Entry[], position: Entry & { size: number }): Levels {
  const isStop = (level: Entry) =>
    level.named
      ? level.named === "stopLoss"
      : level.amount <= 0 || (level.amount < position.amount && !isGreen(level));
  const above = (level: Entry) => position.line.y - level.line.y;
  const nearestFirst = levels
    .toSorted((a, b) => Math.abs(above(a)) - Math.abs(above(b)))
    .map((level) => (hasThousands(level, position) ? withThousands(level) : level))
    .map((level) => withSign(level, Math.sign(above(level) * position.size)));
  return { takeProfit: nearestFirst.find((level) => !isStop(level)), stopLoss: nearestFirst.find(isStop) };
}
