import { type Box, commonest, heightOf, meet, middleOf, type Surface } from "./surface.ts";

/** In heights of the text. */
const MIN_WIDTH = 6;
const LABEL_HEIGHT = 3.2;
/** The share of a panel's edge at which the ground outside may have the panel's own colour. */
const HIDDEN_SHARE = 0.1;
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

type Test = (x: number, y: number) => boolean;

/**
 * What lies over a chart: notifications, order tickets, tables and menus. Each is an even box that no line runs into,
 * and higher than the label of a position or an order.
 */
export function findPanels(surface: Surface, textHeight: number, isPanel: (box: Box) => boolean): Box[] {
  const panels = panelsUnder(() => false, surface, textHeight).filter(isPanel);
  if (panels.length === 0) return panels;
  // One panel may lie over a part of another, with a shadow around it.
  const shadow = textHeight * 3;
  const isHidden = (x: number, y: number) =>
    isMet(panels, { left: x - shadow, right: x + shadow, top: y - shadow, bottom: y + shadow });
  return [...panels, ...panelsUnder(isHidden, surface, textHeight).filter(isPanel)];
}

function panelsUnder(isHidden: Test, surface: Surface, textHeight: number): Box[] {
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
      const box = boxBelow({ left, right, top: y, bottom: height }, isOwn, isHidden);
      if (!box || isBetweenLines(surface, box, textHeight)) continue;
      // Menus and tables have dividers: what lies between these is a part of one panel.
      const above = boxes.find((other) =>
        [other.left - box.left, other.right - box.right, other.bottom - box.top].every(
          (gap) => Math.abs(gap) < 4,
        ),
      );
      if (above) above.bottom = box.bottom;
      else boxes.push(box);
    }
  }
  return boxes.filter((box) => heightOf(box) > textHeight * LABEL_HEIGHT);
}

const isMet = (panels: Box[], box: Box): boolean => panels.some((panel) => meet(panel, box));

/** Whether the middle of a box lies on one of the panels. */
export function isInside(box: Box, panels: Box[]): boolean {
  const [x, y] = [(box.left + box.right) / 2, middleOf(box)];
  return isMet(panels, { left: x, right: x, top: y, bottom: y });
}

/** On which sides a text may go on under a panel. */
export function sidesUnder(text: Box, panels: Box[]) {
  const reach = heightOf(text) * SIDE_REACH;
  const isUnder = (left: number, right: number) => isMet(panels, { ...text, left, right });
  return { before: isUnder(text.left - reach, text.left), after: isUnder(text.right, text.right + reach) };
}

/** Hardly anything in this row has the panel's own colour. */
function isEdge(isOwn: Test, left: number, right: number, y: number): boolean {
  let same = 0;
  const most = (right - left) * HIDDEN_SHARE;
  for (let x = left; x < right; x++) if (isOwn(x, y) && ++same > most) return false;
  return true;
}

/** The box below an upper edge. It ends where its ground ends on both sides at once. */
function boxBelow({ left, right, top, bottom: last }: Box, isOwn: Test, isHidden: Test): Box | undefined {
  const sides = [left + 2, right - 3];
  const mayBeOwn = (x: number, y: number) => isOwn(x, y) || isHidden(x, y);
  const goesOn = (y: number) => sides.every((x) => mayBeOwn(x, y));
  let end = top + 1;
  while (end < last && goesOn(end)) end++;
  if (sides.every((x) => isHidden(x, end - CORNER))) return undefined;
  for (let x = left + 2; x < right - 2; x++) if (!mayBeOwn(x, end - CORNER)) return undefined;
  // Round corners end before the lower side does.
  for (let bottom = end - CORNER + 1; bottom < Math.min(last, end + CORNER); bottom++)
    if (isEdge((x, y) => isOwn(x, y) && !isHidden(x, y), left, right, bottom))
      return withSides({ left, right, top, bottom }, isOwn, isHidden);
  return undefined;
}

/** The box with its round corners. Nothing when its sides are not straight: then it is a gap between candles. */
function withSides(box: Box, isOwn: Test, isHidden: Test): Box | undefined {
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
  const beyond = Array.from({ length: reach - 2 }, (_, step) => step + 2);
  const level = (x: number, y: number) => surface.at(x, y);
  const upright = (y: number, x: number) => surface.at(x, y);
  /** Whether the line at a side, which leads from `start` to `end`, goes on beyond them. `outwards` leads away from the box. */
  const goesOn = (at: typeof level, place: number, outwards: number, start: number, end: number) => {
    const line = at((start + end) >> 1, place);
    const isLine = (along: number) =>
      at(along, place) === line && at(along, place + MAX_LINE * outwards) !== line;
    const isLong = (corner: number, step: number) =>
      beyond.filter((far) => isLine(corner + far * step)).length > reach * 0.3;
    return isLong(start, -1) || isLong(end - 1, 1);
  };
  const lines = [
    goesOn(level, top - 1, -1, left, right),
    goesOn(level, bottom, 1, left, right),
    goesOn(upright, left - 1, -1, top, bottom),
    goesOn(upright, right, 1, top, bottom),
  ];
  return lines.filter(Boolean).length > 1;
}
