import { type Box, type Colour, commonest, heightOf, meet, type Surface } from "./surface.ts";

/** In heights of the text. */
const MIN_WIDTH = 6;
const LABEL_HEIGHT = 3.2;
/** The share of a panel's edge at which the ground outside may have the panel's own colour. */
const HIDDEN_SHARE = 0.1;
/** The share of a panel's side that another panel may cover. */
const MAX_HIDDEN = 0.7;
/** By how many pixels one round corner may end before the other. */
const CORNER = 3;
/** The width of a line with soft edges on a large screen, in pixels. */
const MAX_LINE = 5;
/** How far a round corner may reach, and at how many places a side is looked at. */
const [MAX_RADIUS, SIDE_ROWS] = [32, 10];
/** How far a line may be hidden beyond a corner, in heights of the text. */
const CORNER_REACH = 4;
/** The distance from which a panel may hide a text's next digit or its sign, in heights of the text. */
const SIDE_REACH = 0.7;

/**
 * What lies over a chart: notifications, order tickets, tables and menus. Each is an even box that no line runs into,
 * and higher than the label of a position or an order.
 */
export function findPanels(surface: Surface, textHeight: number): Box[] {
  const panels = panelsUnder([], surface, textHeight);
  if (panels.length === 0) return panels;
  // One panel may lie over a part of another, with a shadow around it.
  const shadow = textHeight * 3;
  const covers = panels.map(({ left, right, top, bottom }) => ({
    left: left - shadow,
    right: right + shadow,
    top: top - shadow,
    bottom: bottom + shadow,
  }));
  const isKnown = (box: Box) => panels.some(({ left, top }) => left === box.left && top === box.top);
  return [...panels, ...panelsUnder(covers, surface, textHeight).filter((box) => !isKnown(box))];
}

function panelsUnder(covers: Box[], surface: Surface, textHeight: number): Box[] {
  const boxes: Box[] = [];
  const { colours, width, height } = surface;
  const least = Math.round(textHeight * MIN_WIDTH);
  for (let y = 1; y < height - 1; y++) {
    const row = y * width;
    for (let left = 0, right = 1; left < width; left = right++) {
      const colour = colours[row + left]!;
      while (right < width && colours[row + right] === colour) right++;
      // What reaches the window's edge is a part of the program itself.
      if (left === 0 || right === width || right - left < least) continue;
      const isOwn = (x: number, row: number) => colours[row * width + x] === colour;
      if (!isEdge(isOwn, left, right, y - 1)) continue;
      const box = boxBelow(surface, colour, { left, right, top: y }, covers);
      if (box && !isBetweenLines(surface, box, textHeight)) boxes.push(box);
    }
  }
  return joined(boxes).filter(({ top, bottom }) => bottom - top > textHeight * LABEL_HEIGHT);
}

export const isInside = ({ left, right, top, bottom }: Box, panels: Box[]): boolean =>
  panels.some(
    (panel) =>
      left + right > panel.left * 2 &&
      left + right < panel.right * 2 &&
      top + bottom > panel.top * 2 &&
      top + bottom < panel.bottom * 2,
  );

/** On which sides a text may go on under a panel. */
export function sidesUnder({ left, right, ...text }: Box, panels: Box[]) {
  const reach = heightOf({ left, right, ...text }) * SIDE_REACH;
  const isUnder = (from: number, to: number) =>
    panels.some((panel) => meet(panel, { ...text, left: from, right: to }));
  return { before: isUnder(left - reach, left), after: isUnder(right, right + reach) };
}

/** Hardly anything in this row has the panel's own colour. */
function isEdge(isOwn: (x: number, y: number) => boolean, left: number, right: number, y: number): boolean {
  let same = 0;
  const most = (right - left) * HIDDEN_SHARE;
  for (let x = left; x < right; x++) if (isOwn(x, y) && ++same > most) return false;
  return true;
}

/** The box below an upper edge. It ends where its ground ends on both sides at once, and most of its sides is visible. */
function boxBelow(
  surface: Surface,
  own: Colour,
  { left, right, top }: Omit<Box, "bottom">,
  covers: Box[],
): Box | undefined {
  const { colours, width, height } = surface;
  const isOwn = (x: number, y: number) => colours[y * width + x] === own;
  const isHidden = (x: number, y: number) =>
    covers.some((cover) => x >= cover.left && x < cover.right && y >= cover.top && y < cover.bottom);
  const hidden = [left + 2, right - 3].map((x) => ({ x, count: 0 }));
  const goesOn = (y: number) =>
    hidden.every((side) => isOwn(side.x, y) || (isHidden(side.x, y) && ++side.count > 0));
  let end = top + 1;
  while (end < height && goesOn(end)) end++;
  if (hidden.some(({ count }) => count > (end - top) * MAX_HIDDEN)) return undefined;
  if (hidden.every(({ x }) => isHidden(x, end - CORNER))) return undefined;
  for (let x = left + 2; x < right - 2; x++)
    if (!isOwn(x, end - CORNER) && !isHidden(x, end - CORNER)) return undefined;
  // Round corners end before the lower side does.
  for (let bottom = end - CORNER + 1; bottom < Math.min(height, end + CORNER); bottom++)
    if (isEdge((x, y) => isOwn(x, y) && !isHidden(x, y), left, right, bottom))
      return withSides({ left, right, top, bottom }, isOwn, isHidden);
  return undefined;
}

/** The box with its round corners. Nothing when its sides are not straight: then it is a gap between candles. */
function withSides(
  box: Box,
  isOwn: (x: number, y: number) => boolean,
  isHidden: (x: number, y: number) => boolean,
): Box | undefined {
  const sideFrom = (start: number, step: number) => {
    const ends = Array.from({ length: SIDE_ROWS }, (_, row) => {
      const y = Math.floor(box.top + (heightOf(box) * (row + 1)) / (SIDE_ROWS + 1));
      let x = start;
      while (isOwn(x, y) && Math.abs(x - start) < MAX_RADIUS) x += step;
      return { x, y };
    });
    const near = ends.filter(({ x }) => x !== start && Math.abs(x - start) < MAX_RADIUS);
    const side = commonest(near.map(({ x }) => x));
    const against = ends.filter(({ x, y }) => x !== side && !isHidden(x, y));
    const isStraight = near.filter(({ x }) => x === side).length >= SIDE_ROWS * 0.3;
    return isStraight && against.length < SIDE_ROWS * 0.3 ? side : undefined;
  };
  const [left, right] = [sideFrom(box.left + 2, -1), sideFrom(box.right - 3, 1)];
  return left === undefined || right === undefined ? undefined : { ...box, left: left + 1, right };
}

/**
 * Whether a box is no panel but the room between the lines of a grid, or of two levels: these go on beyond its corners.
 * A single line may run along a real panel.
 */
function isBetweenLines(surface: Surface, { left, right, top, bottom }: Box, size: number): boolean {
  const reach = Math.round(size * CORNER_REACH);
  const [column, row] = [(left + right) >> 1, (top + bottom) >> 1];
  /** `outwards` leads away from the box, and `along` its side beyond a corner. */
  const goesOn = (x: number, y: number, along: number[], outwards: number[], line: Colour) => {
    const at = (step: number, away: number) =>
      surface.at(x + along[0]! * step + outwards[0]! * away, y + along[1]! * step + outwards[1]! * away);
    let count = 0;
    for (let step = 2; step < reach; step++) if (at(step, 0) === line && at(step, MAX_LINE) !== line) count++;
    return count > reach * 0.3;
  };
  const levels = [
    { y: top - 1, away: [0, -1] },
    { y: bottom, away: [0, 1] },
  ].filter(({ y, away }) => {
    const line = surface.at(column, y);
    return goesOn(left, y, [-1, 0], away, line) || goesOn(right - 1, y, [1, 0], away, line);
  });
  const uprights = [
    { x: left - 1, away: [-1, 0] },
    { x: right, away: [1, 0] },
  ].filter(({ x, away }) => {
    const line = surface.at(x, row);
    return goesOn(x, top, [0, -1], away, line) || goesOn(x, bottom - 1, [0, 1], away, line);
  });
  return levels.length + uprights.length > 1;
}

/** Joins boxes that are parts of one panel: menus and tables have dividers. */
function joined(boxes: Box[]): Box[] {
  const panels: Box[] = [];
  for (const box of boxes.toSorted((a, b) => a.top - b.top)) {
    const above = panels.find(
      ({ left, right, bottom }) =>
        Math.abs(left - box.left) < 4 && Math.abs(right - box.right) < 4 && Math.abs(box.top - bottom) < 4,
    );
    if (above) above.bottom = box.bottom;
    else panels.push({ ...box });
  }
  return panels;
}
