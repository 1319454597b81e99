/*
 * Paints a canvas full of randomly styled labels and answers, for each one that is kept, its box,
 * its ground colour and the text to be read in it. Rows run from top to bottom, and a label starts
 * where the box of its left neighbour ended. Within a label the order matters: ground, faint
 * clutter, text, then extras that widen or shorten the same box object and change the reading. The
 * helpers share one pen, so a colour, font or line width set by one stays in force for the next
 * until the label restores the state.
 */
import type { Box } from "#helper/reader/picture/surface.ts";
import type { Phrase } from "#helper/reader/text/phrases.ts";

export interface Drawn extends Phrase {
  /** With "×" for a button's picture and "?" for what cannot be read. */
  text: string;
}

/** Runs in a browser, and so uses nothing from outside: fills the page's canvas with labels, each in a look of its own. */
export function drawSheet({ texts, faces }: { texts: string[]; faces: string[] }): Drawn[] {
  const canvas = document.querySelector("canvas")!;
  const pen = canvas.getContext("2d", { alpha: false })!;
  const chance = (share: number) => Math.random() < share;
  const within = (from: number, to: number) => from + Math.random() * (to - from);
  // Entries repeated in a list weigh the choice. The random number stays below 1, so the index
  // never reaches the length, but the list must not be empty.
  const pick = <T>(list: T[]): T => list[Math.floor(within(0, list.length))]!;
  const channels = (from: number, to: number) => [0, 1, 2].map(() => Math.round(within(from, to)));
  // A third each of dark, light and arbitrary colours.
  const anyColour = () => pick([channels(0, 45), channels(225, 255), channels(0, 255)]);
  // Green counts double, so the distance runs from 0 to 1020.
  const apart = ([a, b, c]: number[], [d, e, f]: number[]) =>
    Math.abs(a! - d!) + 2 * Math.abs(b! - e!) + Math.abs(c! - f!);
  const css = (colour: number[], alpha = 1) => `rgb(${colour.join(" ")} / ${alpha})`;
  // On a ground of 20 20 20 a grey of 60 scores 160 and is refused, while a grey of 80 scores 240
  // and is taken. If all thirty tries fail, purple serves.
  const colourOn = (ground: number[]) =>
    css(Array.from({ length: 30 }, anyColour).find((each) => apart(each, ground) > 200) ?? [128, 0, 128]);

  function candles(left: number, right: number, middle: number, size: number, colours: string[]) {
    const [step, thin] = [Math.round(within(3, size * 1.3)), Math.max(1, Math.floor(size / 12))];
    const style = pick(["filled", "filled", "filled", "hollow", "bars", "curve"]);
    const level = () => Math.round(middle + within(-1.2, 1.2) * size);
    pen.lineWidth = style === "curve" ? within(1, 3) : thin;
    // Starts up to one step too far left, so that the first candle may be cut by the edge.
    for (let x = Math.round(left - within(0, step)), open = level(); x < right; x += step) {
      const [close, body] = [level(), Math.max(1, Math.round(step * 0.7))];
      // Downwards is larger on a canvas: a close greater than the open is a falling candle and
      // takes the second colour.
      pen.fillStyle = pen.strokeStyle = colours[Number(close > open)]!;
      const wick = Math.min(open, close) - Math.round(within(0, size));
      if (style === "curve") pen.stroke(new Path2D(`M${x} ${open}L${x + step} ${close}`));
      else
        pen.fillRect(x + (body >> 1), wick, thin, Math.max(open, close) + Math.round(within(0, size)) - wick);
      // The height may be negative, which fills upwards. When open and close are equal, only the
      // wick shows.
      if (style === "filled") pen.fillRect(x, open, body, close - open);
      if (style === "hollow") pen.strokeRect(x + 0.5, open + 0.5, body, close - open);
      if (style === "bars") pen.fillRect(x, open, body >> 1, thin);
      // Each candle opens where the one before it closed.
      open = close;
    }
  }

  /** A cross, or two arrows that reverse a position. Answers its width. */
  function button(x: number, baseline: number, size: number): number {
    const tall = size * within(0.55, 0.95);
    const [top, bottom] = [baseline - size * 0.36 - tall / 2, baseline - size * 0.36 + tall / 2];
    const [tip, gap, isHalf] = [tall * within(0.18, 0.32), tall * within(0.35, 0.65), chance(0.5)];
    // A shaft with its head at `to`. The barbs end a little way back towards the start: from 20 to
    // 10 with a tip of 2, they end at 12.4. A half head keeps only the barb on the given side.
    const arrow = (at: number, from: number, to: number, side: number) => {
      const back = to + Math.sign(from - to) * tip * 1.2;
      return `M${at} ${from}V${to}L${at + side * tip} ${back}${isHalf ? "" : `M${at} ${to}L${at - side * tip} ${back}`}`;
    };
    const [from, to] = pick([
      [bottom, top],
      [bottom, top],
      [top, bottom],
    ]) as [number, number];
    const isCross = chance(0.55);
    pen.lineWidth = size * within(0.07, 0.15);
    // Uses the stroke colour that the label set, since writing the text changes the fill colour
    // only.
    pen.stroke(
      new Path2D(
        isCross
          ? `M${x} ${top}L${x + tall} ${bottom}M${x} ${bottom}L${x + tall} ${top}`
          : arrow(x + tip, from, to, -1) + arrow(x + tip + gap, to, from, 1),
      ),
    );
    // The outer barbs are drawn even with half heads, so a tip of 4 and a gap of 8 span 16.
    return isCross ? tall : gap + tip * 2;
  }

  /** What may lie behind a text: candles, the grid and its own line shine through a label; a bare text has wicks. */
  function behind(left: number, width: number, middle: number, size: number) {
    const shine = (from: number, to: number) => css(anyColour(), within(from, to));
    const anywhere = () => Math.round(left + within(0, width));
    if (chance(0.16)) candles(left, left + width, middle, size, [shine(0.03, 0.2), shine(0.03, 0.2)]);
    pen.fillStyle = shine(0.05, 0.2);
    if (chance(0.12)) pen.fillRect(anywhere(), middle - size * 2, 1, size * 4);
    if (chance(0.12)) pen.fillRect(left, Math.round(middle + within(-size, size) / 2), width, 1);

    const thick = Math.max(1, Math.round((size / 12) * pick([1, 1, 2])));
    // The empty choice falls back to a dash of 1 and no gap, an unbroken line. Both are counted in
    // thicknesses.
    const [dash = 1, gap = 0] = pick([[], [1, 1], [1, 2], [2, 2], [4, 3], [6, 6]]);
    pen.fillStyle = shine(0.08, 0.35);
    if (chance(0.1))
      for (let x = left; x < left + width; x += (dash + gap) * thick)
        pen.fillRect(x, Math.round(middle) - (thick >> 1), dash * thick, thick);

    pen.fillStyle = shine(0.4, 1);
    // The count is a fraction and the loop runs while it is above zero, so 2.3 gives three wicks.
    for (let wicks = chance(0.1) ? within(0, width / size / 2) : 0; wicks > 0; wicks--) {
      const top = Math.round(middle + within(-1.5, 0.4) * size);
      pen.fillRect(anywhere(), top, Math.ceil(size / 16), size * within(0.6, 2));
    }
    if (chance(0.02)) pen.fillRect(left, Math.round(middle), width, 1);
  }

  /** Writes the text, now and then twice over or with each word in its own colour. Answers the box around its ink. */
  function write(text: string, start: number, baseline: number, ground: number[]): Box {
    const ink = pen.measureText(text);
    let x = start;
    // Splits before each word and leaves the spaces with the word before: "+2 lots" becomes "+2 "
    // and "lots", and the widths still add up.
    for (const part of chance(0.3) ? text.split(/(?<= )(?=[^ ])/) : [text]) {
      for (let pass = chance(0.1) ? 2 : 1; pass > 0; pass--) pen.fillText(part, x, baseline);
      x += pen.measureText(part).width;
      // Takes effect from the next word on; after the last word it colours whatever is filled
      // next.
      if (chance(0.3)) pen.fillStyle = colourOn(ground);
    }
    return {
      left: start - ink.actualBoundingBoxLeft,
      right: start + ink.actualBoundingBoxRight,
      top: baseline - ink.actualBoundingBoxAscent,
      bottom: baseline + ink.actualBoundingBoxDescent,
    };
  }

  /**
   * Draws a border, a line or a candle on one side of the text, into its box. Answers what is to be read in that box.
   */
  function beside(text: string, box: Box, middle: number, size: number, ground: number[]): string {
    const thin = Math.max(1, Math.round(size / 12));
    // The reading also tells the cases apart: a tall bar is read as "|", a level line as nothing,
    // a candle as "?".
    const { read, wide, above, high } = pick([
      { read: "|", wide: thin, above: size * 2, high: size * 4 },
      { read: "", wide: size * within(1.1, 2), above: 0, high: thin },
      { read: "?", wide: size * within(0.25, 1), above: size * within(0.1, 1), high: size * within(1, 3) },
    ]);
    const [isBefore, gap] = [chance(0.5), size * within(0.25, 0.9)];
    const from = Math.round(isBefore ? box.left - gap - wide : box.right + gap);
    if (read === "?") pen.fillStyle = colourOn(ground);
    pen.fillRect(from, Math.round(middle - above), Math.round(wide), high);
    // Changes the caller's box, and only sideways. A bar taller than the text leaves top and
    // bottom as they were.
    if (isBefore) box.left = from;
    else box.right = from + wide;
    return isBefore ? `${read} ${text}` : `${text} ${read}`;
  }

  function label(written: string, left: number, top: number, size: number): Drawn {
    const ground = anyColour();
    const baseline = top + Math.round(size * 1.5) + (chance(0.3) ? Math.random() : 0);
    const middle = baseline - size * 0.36;
    // Of 40 entries 36 are plain text. The other kinds ignore the written text, though it is used
    // up all the same.
    const kind = pick([...Array(36).fill("text"), "button", "sign", "candles", "candles"]);
    const text = kind === "sign" ? pick([..."✕✖⇅⇄↻↕⚙≡⋮✎●◆■○✓"]) : kind === "text" ? written : "";
    const weight = pick([400, 400, 400, 500, 600, 700, 700]);
    pen.font = `${chance(0.02) ? "italic " : ""}${weight} ${size}px "${pick(faces)}", "DejaVu Sans"`;
    pen.letterSpacing = `${chance(0.2) ? within(-0.03, 0.07) * size : 0}px`;
    const width = pen.measureText(text).width + size * 8;
    pen.save();
    // As high as the step between rows, so nothing spills into the row below, and the taller fills
    // are cut here.
    pen.clip(new Path2D(`M${left} ${top}h${width}v${size * 2.4}h${-width}z`));
    pen.fillStyle = css(ground);
    pen.fillRect(left, top, width, size * 3);
    behind(left, width, middle, size);

    pen.fillStyle = pen.strokeStyle = colourOn(ground);
    const box = write(
      text,
      left + Math.floor(size * 3) + (chance(0.6) ? Math.random() : 0),
      baseline,
      ground,
    );
    // Leaves the fill colour at the ground, so whatever is still to be drawn must set its own.
    const rubOut = (x: number, wide: number, alpha: number) => {
      pen.fillStyle = css(ground, alpha);
      pen.fillRect(Math.round(x), top, wide, size * 3);
    };
    let read = kind === "sign" ? "×" : text;
    if (kind === "candles") {
      candles(left, left + width, middle, size, [colourOn(ground), colourOn(ground)]);
      box.left -= within(0.3, 3) * size;
      box.right += within(0.3, 4) * size;
      box.top -= size * 0.9;
      read = "?";
    } else if (kind === "button" || (kind === "text" && chance(0.06))) {
      // Without a text there is nothing to keep a distance from.
      box.right += text ? size * within(0.5, 1.2) : 0;
      box.right += button(box.right, baseline, size);
      box.top = Math.min(box.top, baseline - size * 0.8);
      box.bottom = Math.max(box.bottom, baseline + size * 0.08);
      read += " ×";
    } else if (/^.{2,}[02-9]$/.test(text) && chance(0.07)) {
      // Covers part of the last digit and ends the box there: "+25" is read as "+2?". A final 1 is
      // exempt.
      box.right -= pen.measureText("0").width * within(0.35, 0.6);
      rubOut(box.right + 0.5, size, 1);
      read = `${text.slice(0, -1)}?`;
    } else if (kind === "text" && chance(0.1)) read = beside(text, box, middle, size, ground);
    // Taking a candle out of a text may take a column of its ink along.
    if (kind === "text" && size > 15 && chance(0.06))
      rubOut(within(box.left + size, box.right), 1, within(0.5, 1));
    pen.restore();

    // Four times in five nothing is added. The result may be negative, which trims top or bottom;
    // the sides below refuse that.
    const slack = () => (chance(0.8) ? 0 : chance(0.6) ? pick([1, 1, -0.6]) : within(0, size * 0.35));
    // The tails of commas and letters may hang out of the box.
    if (kind === "text" && box.bottom > baseline && chance(0.2)) box.bottom = baseline + 0.5;
    // Sides of 10.8 and 20.2 without slack become 11 and 21. The ground is packed with red in the
    // lowest byte, so 16, 32, 48 gives 3153936. The reading folds look-alikes together: "[−5 USD]"
    // becomes "|-5 USD|".
    return {
      left: Math.floor(box.left + 0.3 - Math.max(0, slack())),
      right: Math.ceil(box.right - 0.3 + Math.max(0, slack())) + 1,
      top: Math.round(box.top - slack()),
      bottom: Math.round(box.bottom + slack()) + 1,
      ground: ground[0]! | (ground[1]! << 8) | (ground[2]! << 16),
      text: read.replace(/[−–]/g, "-").replace(/•/g, "·").replace(/[[\]]/g, "|").replace(/ +/g, " ").trim(),
    };
  }

  const drawn: Drawn[] = [];
  // The largest size is 30 and its row takes 72 pixels, so a row that begins above this limit
  // fits.
  for (let top = 0; top < canvas.height - 80; ) {
    const size =
      pick([10, 11, 11, 11, 12, 12, 12, 13, 13, 14, 15]) * pick([1, 1, 1, 1, 1.25, 1.25, 1.5, 1.75, 2]);
    // The next label paints its ground over the spare width of this one, but only beyond its box.
    for (let left = 0; drawn.length < texts.length; left = drawn.at(-1)!.right + 4) {
      const text = texts[drawn.length]!;
      // An estimate made before measuring: 10 characters at size 12 ask for 192 pixels. A text
      // that does not fit is tried again in the next row, at a new size.
      if (left + (text.length * 0.8 + 8) * size > canvas.width) break;
      drawn.push(label(text, left, top, size));
    }
    top += Math.ceil(size * 2.4);
  }
  // Specks stay on the canvas but are not answered, so the result may be shorter than `texts` and
  // its indices need not match.
  return drawn.filter((box) => box.bottom - box.top >= 7 && box.right - box.left >= 3);
}
