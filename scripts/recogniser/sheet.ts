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
  const pick = <T>(list: T[]): T => list[Math.floor(within(0, list.length))]!;
  const channels = (from: number, to: number) => [0, 1, 2].map(() => Math.round(within(from, to)));
  const anyColour = () => pick([channels(0, 45), channels(225, 255), channels(0, 255)]);
  const apart = ([a, b, c]: number[], [d, e, f]: number[]) =>
    Math.abs(a! - d!) + 2 * Math.abs(b! - e!) + Math.abs(c! - f!);
  const css = (colour: number[], alpha = 1) => `rgb(${colour.join(" ")} / ${alpha})`;
  const colourOn = (ground: number[]) =>
    css(Array.from({ length: 30 }, anyColour).find((each) => apart(each, ground) > 200) ?? [128, 0, 128]);

  function candles(left: number, right: number, middle: number, size: number, colours: string[]) {
    const [step, thin] = [Math.round(within(3, size * 1.3)), Math.max(1, Math.floor(size / 12))];
    const style = pick(["filled", "filled", "filled", "hollow", "bars", "curve"]);
    const level = () => Math.round(middle + within(-1.2, 1.2) * size);
    pen.lineWidth = style === "curve" ? within(1, 3) : thin;
    for (let x = Math.round(left - within(0, step)), open = level(); x < right; x += step) {
      const [close, body] = [level(), Math.max(1, Math.round(step * 0.7))];
      pen.fillStyle = pen.strokeStyle = colours[Number(close > open)]!;
      const wick = Math.min(open, close) - Math.round(within(0, size));
      if (style === "curve") pen.stroke(new Path2D(`M${x} ${open}L${x + step} ${close}`));
      else
        pen.fillRect(x + (body >> 1), wick, thin, Math.max(open, close) + Math.round(within(0, size)) - wick);
      if (style === "filled") pen.fillRect(x, open, body, close - open);
      if (style === "hollow") pen.strokeRect(x + 0.5, open + 0.5, body, close - open);
      if (style === "bars") pen.fillRect(x, open, body >> 1, thin);
      open = close;
    }
  }

  /** A cross, or two arrows that reverse a position. Answers its width. */
  function button(x: number, baseline: number, size: number): number {
    const tall = size * within(0.55, 0.95);
    const [top, bottom] = [baseline - size * 0.36 - tall / 2, baseline - size * 0.36 + tall / 2];
    const [tip, gap, isHalf] = [tall * within(0.18, 0.32), tall * within(0.35, 0.65), chance(0.5)];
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
    pen.stroke(
      new Path2D(
        isCross
          ? `M${x} ${top}L${x + tall} ${bottom}M${x} ${bottom}L${x + tall} ${top}`
          : arrow(x + tip, from, to, -1) + arrow(x + tip + gap, to, from, 1),
      ),
    );
    return isCross ? tall : gap + tip * 2;
  }

  function label(written: string, left: number, top: number, size: number): Drawn {
    const ground = anyColour();
    const baseline = top + Math.round(size * 1.5) + (chance(0.3) ? Math.random() : 0);
    const middle = baseline - size * 0.36;
    const kind = pick([...Array(36).fill("text"), "button", "sign", "candles", "candles"]);
    const text = kind === "sign" ? pick([..."✕✖⇅⇄↻↕⚙≡⋮✎●◆■○✓"]) : kind === "text" ? written : "";
    pen.font = `${chance(0.02) ? "italic " : ""}${pick([400, 400, 400, 500, 600, 700, 700])} ${size}px "${pick(faces)}", "DejaVu Sans"`;
    pen.letterSpacing = `${chance(0.2) ? within(-0.03, 0.07) * size : 0}px`;
    const cell = pen.measureText(text).width + size * 8;
    pen.save();
    pen.clip(new Path2D(`M${left} ${top}h${cell}v${size * 2.4}h${-cell}z`));
    pen.fillStyle = css(ground);
    pen.fillRect(left, top, cell, size * 3);
    const shine = (alpha: number) => [css(anyColour(), alpha), css(anyColour(), alpha)];
    if (chance(0.16)) candles(left, left + cell, middle, size, shine(within(0.03, 0.2)));
    pen.fillStyle = shine(within(0.05, 0.2))[0]!;
    if (chance(0.12)) pen.fillRect(Math.round(left + within(0, cell)), top, 1, size * 3);
    if (chance(0.12)) pen.fillRect(left, Math.round(middle + within(-size, size) / 2), cell, 1);

    // The label's own line may shine through it.
    pen.strokeStyle = shine(within(0.08, 0.35))[0]!;
    pen.lineWidth = Math.max(1, Math.round((size / 12) * pick([1, 1, 2])));
    pen.setLineDash(
      pick([[], [1, 1], [1, 2], [2, 2], [4, 3], [6, 6]]).map((length) => length * pen.lineWidth),
    );
    if (chance(0.1))
      pen.stroke(new Path2D(`M${left} ${Math.round(middle) + (pen.lineWidth % 2) / 2}h${cell}`));
    pen.setLineDash([]);
    // Text without a box has wicks behind it, or its own line.
    pen.fillStyle = shine(within(0.4, 1))[0]!;
    for (let wicks = chance(0.1) ? within(0, cell / size / 2) : 0; wicks > 0; wicks--)
      pen.fillRect(
        Math.round(left + within(0, cell)),
        Math.round(middle + within(-1.5, 0.4) * size),
        Math.ceil(size / 16),
        size * within(0.6, 2),
      );
    if (chance(0.02)) pen.fillRect(left, Math.round(middle), cell, 1);

    let x = left + size * 3 + (chance(0.6) ? Math.random() : -((size * 3) % 1));
    const box = { left: x, right: x, top: baseline, bottom: baseline - size };
    const take = (from: number, to: number, above: number, below: number) =>
      Object.assign(box, {
        left: Math.min(box.left, from),
        right: Math.max(box.right, to),
        top: Math.min(box.top, baseline - above),
        bottom: Math.max(box.bottom, baseline + below),
      });
    pen.fillStyle = pen.strokeStyle = colourOn(ground);
    let read = kind === "sign" ? "×" : text;
    for (const part of chance(0.3) ? text.split(/(?<= )(?=[^ ])/) : [text]) {
      const ink = pen.measureText(part);
      for (let pass = chance(0.1) ? 2 : 1; pass > 0; pass--) pen.fillText(part, x, baseline);
      if (part.trim()) {
        if (box.right === box.left) box.left = x - ink.actualBoundingBoxLeft;
        take(
          box.left,
          x + ink.actualBoundingBoxRight,
          ink.actualBoundingBoxAscent,
          ink.actualBoundingBoxDescent,
        );
      }
      x += ink.width;
      if (chance(0.3)) pen.fillStyle = colourOn(ground);
    }
    if (kind === "button" || (kind === "text" && chance(0.06))) {
      x += text ? size * within(0.5, 1.2) : 0;
      take(x, x + button(x, baseline, size), size * 0.8, size * 0.08);
      read += " ×";
    } else if (kind === "candles") {
      candles(left, left + cell, middle, size, [colourOn(ground), colourOn(ground)]);
      take(x - within(0.3, 3) * size, x + within(0.3, 4) * size, size * 0.9, 0);
      read = "?";
    } else if (kind === "text" && /^.{2,}[02-9]$/.test(text) && chance(0.07)) {
      box.right -= pen.measureText("0").width * within(0.35, 0.6);
      pen.fillStyle = css(ground);
      pen.fillRect(Math.ceil(box.right), top, size, size * 3);
      read = `${text.slice(0, -1)}?`;
    } else if (kind === "text" && chance(0.1)) {
      // Beside the text: its border, its line, or a candle.
      const [isBefore, gap, what] = [chance(0.5), size * within(0.25, 0.9), pick(["|", "", "?"])];
      const wide = { "|": Math.max(1, size / 12), "": size * within(1.1, 2), "?": size * within(0.25, 1) }[
        what
      ]!;
      const from = Math.round(isBefore ? box.left - gap - wide : box.right + gap);
      if (what === "?") pen.fillStyle = colourOn(ground);
      if (what === "") pen.fillRect(from, Math.round(middle), wide, Math.max(1, Math.round(size / 12)));
      else
        pen.fillRect(
          from,
          what === "|" ? top : Math.round(middle - within(0.1, 1) * size),
          Math.round(wide),
          size * within(1, 3) + (what === "|" ? size * 2 : 0),
        );
      take(from, from + wide, 0, -size);
      read = isBefore ? `${what} ${read}` : `${read} ${what}`;
    }
    // Taking a candle out of a text may take a column of its ink along.
    pen.fillStyle = css(ground, within(0.5, 1));
    if (kind === "text" && size > 15 && chance(0.06))
      pen.fillRect(Math.round(within(box.left + size, box.right)), top, 1, size * 3);
    pen.restore();

    const slack = () => (chance(0.8) ? 0 : chance(0.6) ? pick([1, 1, -0.6]) : within(0, size * 0.35));
    // The tails of commas and letters may hang out of the box.
    if (kind === "text" && box.bottom > baseline && chance(0.2)) box.bottom = baseline + 0.5;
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
  for (let top = 0; top < canvas.height - 80; ) {
    const size =
      pick([10, 11, 11, 11, 12, 12, 12, 13, 13, 14, 15]) * pick([1, 1, 1, 1, 1.25, 1.25, 1.5, 1.75, 2]);
    for (let left = 0; drawn.length < texts.length; left = drawn.at(-1)!.right + 4) {
      const text = texts[drawn.length]!;
      if (left + (text.length * 0.8 + 8) * size > canvas.width) break;
      drawn.push(label(text, left, top, size));
    }
    top += Math.ceil(size * 2.4);
  }
  return drawn.filter((box) => box.bottom - box.top >= 7 && box.right - box.left >= 3);
}
