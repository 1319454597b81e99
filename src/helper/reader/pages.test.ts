/*
 * Draws made-up trading pages on a canvas, feeds their pixels to `readChart` and checks which
 * position, amount and prices come back. `pageWith` paints the same basic chart for each test,
 * then hands its pen to the case, whose strokes land on top and so can hide or imitate parts of
 * it. The tests of a lost or closed position read two pictures: the anchor from the first goes
 * into the second as `held`. Texts are set in the font registered on loading, and but for the last
 * test they share one reader. Coordinates are in page points, so the numbers in a case only make
 * sense against those in `pageWith`.
 */
import { createRequire } from "node:module";
import { createCanvas, GlobalFonts, type SKRSContext2D } from "@napi-rs/canvas";
import { expect, test } from "vitest";
import { readChart } from "./readChart.ts";
import { recognize } from "./text/recognize.ts";
import { TextReader } from "./text/textReader.ts";

// Must run before anything is drawn: the pen asks for "12px Inter", and with another font the
// widths would no longer fit the boxes and gaps that the cases measure out. An ES module has no
// `require` of its own, hence `createRequire` to find the font's file.
GlobalFonts.registerFromPath(
  createRequire(import.meta.url).resolve("@fontsource-variable/inter/files/inter-latin-wght-normal.woff2"),
  "Inter",
);
const reader = new TextReader(recognize);

interface Look {
  /**
   * Pixels per page point. The pen is scaled once, so cases keep the same coordinates at any
   * scale.
   */
  scale?: number;
  /**
   * `clearAxis` and many cases erase with the default colour, so a case with another ground must
   * not rely on them.
   */
  ground?: string;
  ink?: string;
  /** Where the chart's labels begin, and its height. */
  axisAt?: number;
  /**
   * Moves the position's line, which lies at half of it, and limits the labels. The page itself
   * stays 600 high.
   */
  height?: number;
  /**
   * Changes only the text of the tag. The line stays where the axis has 5950, so a value far from
   * that contradicts the scale.
   */
  entry?: number;
  /**
   * Written as "+", the number and ".00", so it has to be whole and not negative.
   */
  pnl?: number;
}

/** A page of 1,200 by 600 points, on which a chart shows a position of 2 at about 5,950, and what `draw` puts around it. */
function pageWith(draw: (pen: SKRSContext2D) => void, look: Look = {}) {
  const {
    scale = 1,
    ground = "#131722",
    ink = "#b2b5be",
    axisAt = 700,
    height = 600,
    entry = 5950,
    pnl = 625,
  } = look;
  const [width, pageHeight] = [1200 * scale, 600 * scale];
  const canvas = createCanvas(width, pageHeight);
  const pen = canvas.getContext("2d");
  pen.scale(scale, scale);
  pen.font = "12px Inter";
  pen.fillStyle = ground;
  pen.fillRect(0, 0, 1200, 600);
  pen.fillStyle = ink;
  const y = height / 2;
  // One label every 50 points for a step of 5, so a point of height is 0.1 in price. The middle
  // one is left out for the position's tag. With a height of 262 the line is at 131, and only
  // labels less than 121 away are drawn: two above and two below.
  for (let label = 5; label > -6; label--)
    if (label !== 0 && Math.abs(label) * 50 < y - 10)
      pen.fillText(`${5950 + label * 5}.00`, axisAt, y - label * 50 + 4);
  pen.fillStyle = pen.strokeStyle = "#2962ff";
  // The line comes first and the label's ground is laid over it, so that it ends at the label on
  // both sides instead of running through the text.
  pen.fillRect(0, y, axisAt - 8, 1);
  pen.fillRect(axisAt - 6, y - 9, 60, 19);
  pen.fillStyle = ground;
  pen.fillRect(300, y - 10, 120, 21);
  pen.strokeRect(300.5, y - 9.5, 120, 20);
  pen.fillStyle = "#2962ff";
  pen.fillRect(300, y - 10, 26, 21);
  pen.fillStyle = "#ffffff";
  pen.fillText("2", 310, y + 5);
  pen.fillText(entry.toFixed(2), axisAt, y + 5);
  pen.fillStyle = "#089981";
  pen.fillText(`+${pnl}.00 USD`, 336, y + 5);
  // Comes last, so whatever a case paints covers the chart. The pen is still scaled, and its font
  // and colours are as the lines above left them.
  draw(pen);
  return { width, height: pageHeight, scale, pixels: canvas.data() };
}

/** Labels of an axis, each on a ground of its own. */
function writeTags(pen: SKRSContext2D, ground: string, ...tags: [y: number, text: string, left?: number][]) {
  // `y` is the middle of a tag, as it is for the position's own. The pen is left white, and cases
  // that go on drawing have to set their colour anew.
  for (const [y, text, left = 700] of tags) {
    pen.fillStyle = ground;
    pen.fillRect(694, y - 9, 60, 19);
    pen.fillStyle = "#ffffff";
    pen.fillText(text, left, y + 5);
  }
}

/** Texts on the position's line, each on a ground of its own. */
function writeRow(
  pen: SKRSContext2D,
  ...boxes: [left: number, text: string, ground: string, width: number][]
) {
  // The height is fixed to that of a position's line at 300, so this suits only pages with the
  // default height. The pen stays white here too.
  for (const [left, text, ground, width] of boxes) {
    pen.fillStyle = ground;
    pen.fillRect(left, 290, width, 21);
    pen.fillStyle = "#ffffff";
    pen.fillText(text, left + 5, 305);
  }
}

/**
 * Step 5 is missing because it would fall on the position's own tag at 300. From 5975 the boxes
 * agree with the chart: 5975 at 50, 5955 at 250, 5945 at 350. From 4780 they would put 4755 on the
 * line.
 */
const boxesFrom = (price: number) =>
  [0, 1, 2, 3, 4, 6, 7, 8, 9, 10].map((step): [number, string] => [50 + step * 50, `${price - step * 5}.00`]);

/** Leaves nothing on the axis between two heights. */
function clearAxis(pen: SKRSContext2D, top: number, bottom: number) {
  pen.fillStyle = "#131722";
  pen.fillRect(693, top, 100, bottom - top);
}

function writeTable(pen: SKRSContext2D, left: number, top: number, cells: (row: number) => string[]) {
  pen.fillStyle = "#d1d4dc";
  // Rows go on to the foot of the page whatever the chart's height: from 20 there are 29 of them,
  // from 300 there are 15.
  for (let row = 0; top + row * 20 < 590; row++)
    for (const [column, text] of cells(row).entries()) pen.fillText(text, left + column * 75, top + row * 20);
}

// Two ES contracts make 100 dollars a point, so an amount and the last price's tag have to agree
// where a case draws both: 625 goes with 5956.25, and 600 with 5956.
test.each<[string, (pen: SKRSContext2D) => void, Look?]>([
  [
    "an order book, with a volume's tag below its own prices",
    (pen) => {
      // The book's prices are also evenly spaced, but by 1 for every 20 points. Read as the axis,
      // they would give about 5958 at the line instead of 5950.
      writeTable(pen, 780, 20, (row) => [`${5964 - row}.00`, `${(row * 7) % 9}.25`, `${row}3.50`]);
      writeTags(pen, "#f23645", [238, "5956.25"], [340, "671.24"]);
    },
    { height: 262 },
  ],
  [
    "a report and an editor with many columns, both higher than the chart",
    (pen) => {
      writeTable(pen, 780, 20, (row) => [`${row + 100}`, `if (${row})`, "then", `${row}4`, "size", "= 2"]);
      writeTable(pen, 20, 300, (row) => [
        `${row}`,
        "Long",
        `${row * 3}.00`,
        "12.5 %",
        `${row}`,
        "Exit",
        "4",
        "1",
      ]);
    },
    { height: 262 },
  ],
  [
    "an option chain, a half of which is shaded",
    (pen) => {
      // The steps between these bids shrink from row to row, so no even scale runs through them,
      // although they stand in a straight column.
      const bids = [14, 11.8, 9.25, 7.15, 5.2, 3.57, 2.26, 1.34, 0.76, 0.42, 0.24];
      pen.fillStyle = "#434651";
      pen.fillRect(780, 322, 420, 105);
      pen.fillRect(780, 302, 420, 1);
      pen.fillStyle = "#d1d4dc";
      pen.font = "14px Inter";
      pen.textAlign = "right";
      for (const [row, bid] of bids.entries()) pen.fillText(bid.toFixed(2), 1000, 212 + row * 21);
    },
    { scale: 2 },
  ],
  [
    "the last price's tag, which is as blue and has pushed its own aside",
    (pen) => {
      // The position's tag is wiped and written again 18 points below its line, while the last
      // price sits almost level with it. The expected entry is 5949.9, not the nearer 5950.15; the
      // gap of 0.25 makes the 25 dollars.
      clearAxis(pen, 285, 330);
      writeTags(pen, "#2962ff", [298, "5950.15"], [318, "5949.90"]);
    },
    { entry: 5949.9, pnl: 25 },
  ],
  [
    "tags that stand a little aside of the only two labels",
    (pen) => {
      // These two strips leave just 5975 at 50 and 5925 at 550. The tags fit that scale, 60 above
      // the line being 5956, but their texts begin 6 points further right.
      clearAxis(pen, 60, 290);
      clearAxis(pen, 311, 540);
      writeTags(pen, "#f23645", [240, "5956", 706], [460, "5934", 706]);
    },
    { pnl: 600 },
  ],
  [
    "the last price's name, half hidden, which touches its row, and buttons before it",
    (pen) => {
      writeRow(pen, [421, "ESU2026", "#f23645", 62]);
      // Still in the white that `writeRow` left: a bar across the middle of the name's letters.
      pen.fillRect(440, 298, 17, 5);
      for (const [at, name] of ["TP", "SL"].entries()) {
        pen.fillStyle = "#131722";
        pen.fillRect(240 + at * 29, 290, 26, 21);
        pen.strokeStyle = pen.fillStyle = "#787b86";
        pen.strokeRect(240.5 + at * 29, 290.5, 25, 20);
        pen.fillText(name, 246 + at * 29, 305);
      }
    },
  ],
  [
    "a zone that the chart's grid shines through",
    (pen) => {
      pen.fillStyle = "#2a2e39";
      for (let x = 90; x < 692; x += 80)
        for (const [top, height] of [
          [0, 290],
          [311, 289],
        ] as const)
          pen.fillRect(x, top, 1, height);
      pen.fillRect(0, 325, 692, 1);
      pen.fillStyle = "rgb(242 54 69 / 25%)";
      pen.fillRect(100, 200, 592, 84);
    },
  ],
  [
    "a chart in which its line is longer",
    (pen) => {
      // The upright bar parts the page into two charts. Left of it the line runs 269 points
      // unbroken; on the right, where the axis is, the gaps leave pieces of no more than 42.
      pen.fillStyle = "#434651";
      pen.fillRect(289, 0, 2, 600);
      pen.fillStyle = "#131722";
      for (const [x, width] of [
        [269, 20],
        [430, 90],
        [560, 90],
      ] as const)
        pen.fillRect(x, 300, width, 1);
    },
  ],
  [
    "a candle's long wick, which runs over its size",
    (pen) => {
      pen.fillStyle = "#2962ff";
      // As blue as the size's box and inside it, just right of the digit, so the box no longer
      // ends where its colour does.
      pen.fillRect(319, 60, 1, 480);
    },
  ],
  ["labels in boxes", (pen) => writeTags(pen, "#404040", ...boxesFrom(5975))],
  [
    "levels in boxes, drawn onto the chart",
    (pen) => {
      // Moves the boxes off the axis and onto the chart, where their even steps form a second
      // scale.
      pen.translate(-100, 0);
      writeTags(pen, "#404040", ...boxesFrom(4780));
    },
  ],
  [
    "another chart, whose labels go on below its own",
    (pen) => {
      // Takes away 5960, which leaves three labels of the chart's own. The first three prices
      // below also fall evenly, by 1.45, and so make a rival scale.
      clearAxis(pen, 10, 30);
      pen.fillStyle = "#b2b5be";
      for (const [at, price] of ["109.65", "108.20", "106.75", "21.30", "0.00"].entries())
        pen.fillText(price, 700, 330 + at * 45);
    },
    { height: 240 },
  ],
  [
    "pale prices behind the marks of their axis",
    (pen) => {
      pen.fillStyle = "#3a3f4d";
      for (let y = 50; y < 600; y += 50) if (y !== 300) pen.fillRect(688, y, 5, 1);
    },
    { ink: "#3a3f4d" },
  ],
  ["pale prices on a white page", () => undefined, { ground: "#ffffff", ink: "#d9d9d9", scale: 2 }],
  [
    "soft prices behind the marks of their axis, on a darkened page",
    (pen) => {
      pen.fillStyle = "#8a8f99";
      pen.fillRect(691, 0, 1, 600);
      for (let y = 50; y < 600; y += 50) if (y !== 300) pen.fillRect(692, y, 5, 1);
      const small = createCanvas(1200, 600);
      // Shrinking the page to half its pixels and drawing the axis strip back at full size blurs
      // the prices there. The rest of the page stays sharp until the dark layer covers everything.
      small.getContext("2d").drawImage(pen.canvas, 0, 0, 1200, 600);
      pen.drawImage(small, 690, 0, 510, 600, 690, 0, 510, 600);
      pen.fillStyle = "rgb(0 0 0 / 50%)";
      pen.fillRect(0, 0, 1200, 600);
    },
    { ground: "#fafafa", ink: "#76808f", scale: 2 },
  ],
  [
    "a target whose label and tag have their edges level, so that they look like the chart's",
    (pen) => {
      // Only the labels below the line remain, and the target's two boxes stand among them.
      clearAxis(pen, 0, 285);
      pen.strokeStyle = "#089981";
      pen.strokeRect(510.5, 320.5, 180, 18);
      pen.strokeRect(694.5, 320.5, 60, 18);
    },
    { scale: 2 },
  ],
  [
    "a list of trades with their times",
    (pen) => {
      clearAxis(pen, 311, 600);
      writeTable(pen, 780, 20, (row) => ["5951.25", `${row + 3}.20`, "0.35", `21:36:${row + 10}`]);
    },
  ],
  [
    "the amounts of its levels, which stand below each other like prices",
    (pen) => {
      // Blanks the amount but spares the size's box and the frame, so the "2" is already there for
      // the row at 305 and is skipped below.
      pen.fillStyle = "#131722";
      pen.fillRect(327, 291, 93, 18);
      pen.fillStyle = "#089981";
      // Each amount is 1,875 less than the one 150 points above it, so the column is as even as an
      // axis.
      for (const [y, text] of [
        [155, "$2,500.00"],
        [305, "$625.00"],
        [455, "-$1,250.00"],
      ] as const) {
        pen.fillText(text, 336, y);
        if (y !== 305) pen.fillText("2", 310, y);
      }
    },
  ],
  [
    "a dotted alert in the grey of the chart's frame",
    (pen) => {
      pen.fillStyle = "#787b86";
      pen.fillRect(0, 0, 1, 600);
      pen.fillRect(13, 0, 1, 600);
      // The dots start right at the frame's second line and leave out the label, two points below
      // the position's line.
      for (let x = 14; x < 692; x += 6) if (x < 298 || x > 421) pen.fillRect(x, 302, 3, 1);
      pen.fillStyle = "#131722";
      pen.fillRect(327, 291, 93, 18);
      pen.fillStyle = "#089981";
      pen.fillText("+625.00 €", 336, 305);
    },
  ],
  [
    "hidden prices, and the last ones that are left far away",
    (pen) => {
      // Only 5975, 5970 and 5965 remain besides the position's tag, the nearest of them 150 points
      // above the line.
      clearAxis(pen, 165, 285);
      clearAxis(pen, 311, 600);
    },
  ],
])("the entry price is the chart's own beside %s", (_, draw, look) => {
  // A case without its own amount or entry has to give the same reading as the bare page, hence
  // the same defaults as in `pageWith`.
  const { observation } = readChart({ picture: pageWith(draw, look), title: "ES1!" }, reader);
  const { pnl = 625, entry: entryPrice = 5950 } = look ?? {};
  expect(observation).toMatchObject({ position: 2, pnl, entryPrice });
});

test("an open position is still read where its line is too faint to be found", () => {
  const { anchor: held } = readChart({ picture: pageWith(() => undefined), title: "ES1!" }, reader);
  const picture = pageWith((pen) => {
    // Erases the line on both sides of the label and keeps the label itself, so only the row and
    // the anchor can lead to the position.
    pen.fillStyle = "#131722";
    pen.fillRect(0, 300, 300, 1);
    pen.fillRect(421, 300, 271, 1);
  });
  const { observation } = readChart({ picture, title: "ES1!", held }, reader);
  expect(observation).toMatchObject({ position: 2, pnl: 625, entryPrice: 5950 });
});

test.each<[string, (pen: SKRSContext2D) => void, object]>([
  [
    "an icon before its texts",
    (pen) => {
      pen.fillRect(306, 296, 12, 9);
      pen.strokeRect(309.5, 293.5, 5, 3);
      pen.fillText("2  Gross: -15.00 USD", 328, 304);
    },
    { position: 2, pnl: -15 },
  ],
  [
    "a wide blank between its size and a gain without a sign",
    (pen) => {
      pen.fillText("2", 312, 304);
      pen.fillText("427.50 USD", 329, 304);
    },
    { position: 2, pnl: 427.5 },
  ],
])("a position's box is read with %s", (_, write, expected) => {
  // The blue box covers the usual label entirely, so its "+625.00 USD" cannot be read by mistake.
  const picture = pageWith((pen) => {
    pen.fillStyle = "#2962ff";
    pen.fillRect(300, 290, 170, 21);
    pen.fillStyle = pen.strokeStyle = "#ffffff";
    write(pen);
  });
  expect(readChart({ picture, title: "ES1!" }, reader).observation).toMatchObject(expected);
});

/**
 * Opaque, so it hides what lies beneath it. What matters to a case is which edge of the label's
 * place it overlaps.
 */
function drawDialog(pen: SKRSContext2D, left: number, top: number, width: number, height: number) {
  pen.fillStyle = "#2a2e39";
  pen.fillRect(left, top, width, height);
  pen.fillStyle = "#d1d4dc";
  pen.fillText("Close position", left + 20, top + 44);
}

/** Behind the label of the position, and so only seen around it. */
function drawCandle(pen: SKRSContext2D) {
  // The two pieces stop at 289 and begin again at 312, since the label takes up 290 to 311.
  // Drawing over that would spoil the label in the first picture.
  pen.fillStyle = "#2962ff";
  pen.fillRect(307, 200, 9, 89);
  pen.fillRect(307, 312, 9, 80);
}

test.each<[string, boolean, (pen: SKRSContext2D) => void, typeof drawCandle?]>([
  [
    "the last price's line runs there, behind a candle in the colour of its size",
    true,
    () => undefined,
    drawCandle,
  ],
  [
    "the last price's line runs there, through a candle as large as its size's box",
    true,
    (pen) => {
      pen.fillStyle = "#2962ff";
      pen.fillRect(340, 290, 26, 21);
    },
  ],
  [
    "the last price's line runs there, with its name in a box like the size's",
    true,
    (pen) => writeRow(pen, [430, "ES", "#2962ff", 26]),
  ],
  [
    "the faint lines of months run there, which are not equally long",
    true,
    (pen) => {
      pen.fillStyle = "#131722";
      pen.fillRect(0, 300, 692, 1);
      // The gaps between these lines vary from 84 to 93 points, as months differ in length.
      pen.fillStyle = "#1d212c";
      for (const x of [91, 184, 268, 361, 451, 544, 634]) pen.fillRect(x, 0, 1, 600);
    },
  ],
  [
    "a stop-loss at its price has pushed its label aside, and an alert makes both illegible",
    false,
    (pen) => {
      // The position's label is still on the page, 120 points to the left. The white bar is drawn
      // last so that it runs through both texts.
      writeRow(pen, [180, "2", "#2962ff", 26], [206, "+625.00 USD", "#1c2030", 94]);
      writeRow(pen, [310, "2", "#f7931a", 26], [336, "-250.00 USD", "#1c2030", 94]);
      pen.fillStyle = "#ffffff";
      pen.fillRect(0, 300, 692, 2);
    },
  ],
  [
    "only its stop-loss is left, at the same price",
    true,
    (pen) => {
      writeTags(pen, "#f23645", [300, "5950.00"]);
      writeTags(pen, "#089981", [200, "5960.00"]);
      pen.fillStyle = pen.strokeStyle = "#f23645";
      pen.fillRect(0, 300, 692, 1);
      pen.fillStyle = "#131722";
      // Cuts the red line into dashes of 3 points. Together with the outlined box, unlike the
      // position's filled one, this is all that remains at the price.
      for (let x = 0; x < 692; x += 6) pen.fillRect(x, 300, 3, 1);
      pen.fillRect(300, 290, 120, 20);
      pen.strokeRect(300.5, 290.5, 120, 20);
      pen.fillStyle = "#f23645";
      pen.fillText("2", 310, 305);
      pen.fillText("+0.00 USD", 336, 305);
    },
  ],
  [
    "its label has other colours and fits no price in view, and a stop-loss hides its line",
    false,
    (pen) => {
      pen.fillStyle = "#f23645";
      pen.fillRect(0, 300, 692, 1);
      // Without its tag, nothing on the axis confirms the amount: -150 would need a price of
      // 5948.50, while the tag at 5960 would make it +1,000.
      clearAxis(pen, 285, 315);
      writeTags(pen, "#089981", [200, "5960.00"]);
      writeRow(pen, [300, "2", "#f23645", 26], [326, "-150.00 USD", "#1c2030", 94]);
    },
  ],
  [
    "its label is as low as its text allows, and an alert makes it illegible",
    false,
    (pen) => {
      pen.strokeStyle = "#2962ff";
      pen.strokeRect(300.5, 292.5, 120, 17);
      // Filled in the blue that the line's repair below left on the pen. The box is 18 high, where
      // the first picture's was 21.
      pen.fillRect(300, 292, 26, 18);
      pen.fillStyle = "#ffffff";
      pen.fillText("2", 310, 305);
      pen.fillRect(0, 300, 692, 2);
    },
  ],
  [
    "a dialog hides the edge of its size, and its label has other colours",
    false,
    (pen) => {
      pen.fillStyle = "#f23645";
      pen.fillRect(0, 300, 692, 1);
      writeRow(pen, [300, "2", "#f23645", 26], [326, "-625.00 USD", "#1c2030", 94]);
      // Reaches to 308 and so covers the first 8 points of the size's box.
      drawDialog(pen, 60, 235, 248, 130);
    },
  ],
  [
    "a dialog hides a part of its label, and its line runs level with the tag of a stop-loss close by",
    false,
    (pen) => {
      // Ends at 296, over the top six rows of the label's place. The label is missing from the
      // rest, yet it must not count as gone while something covers that place.
      drawDialog(pen, 200, 196, 300, 100);
      clearAxis(pen, 285, 330);
      writeTags(pen, "#f23645", [301, "5950.50"]);
    },
  ],
])("when %s, it is %s that the position is gone", (_, isGone, draw, drawBehind = () => undefined) => {
  // `drawBehind` is painted into both pictures, so a candle that was there all along is nothing
  // new in the second.
  const { anchor: held } = readChart({ picture: pageWith(drawBehind), title: "ES1!" }, reader);
  const picture = pageWith((pen) => {
    // Wipes the label and closes the gap in the line, so that by default a blue line runs through
    // with nothing on it. `draw` then adds what the case is about.
    pen.fillStyle = "#131722";
    pen.fillRect(293, 289, 135, 23);
    pen.fillStyle = "#2962ff";
    pen.fillRect(293, 300, 135, 1);
    drawBehind(pen);
    draw(pen);
  });
  expect(readChart({ picture, title: "ES1!", held }, reader)).toMatchObject({ isGone });
});

test("the days or hours below a chart are no part of it", () => {
  const picture = pageWith(
    (pen) => {
      // The hours have the same colour and font as the prices, and stand in one row near the
      // chart's lower edge.
      pen.fillStyle = "#b2b5be";
      for (let hour = 0; hour < 7; hour++) pen.fillText(`${hour + 17}`, 40 + hour * 90, 489);
    },
    { height: 500 },
  );
  // The lowest label is 5930 at 450. Half a step further down, at 475, lies 5927.5, above the
  // hours; the chart's full height would give 5925 and fail.
  expect(readChart({ picture }, reader).observation.visiblePriceLow).toBeCloseTo(5927.5, 0);
});

test("a position is found where its chart has moved to, or another one has opened", () => {
  // All five pictures pass through this one reader, in order, and no other test's pictures do. No
  // anchor is handed on.
  const own = new TextReader(recognize);
  const moved = (by: number) =>
    pageWith((pen) => {
      const { canvas } = pen;
      // The page has to be copied before it is wiped, or there would be nothing left to move.
      // Sizes are in pixels here, which works because the scale is 1.
      const before = createCanvas(1200, 600);
      before.getContext("2d").drawImage(canvas, 0, 0);
      pen.fillStyle = "#131722";
      pen.fillRect(0, 0, 1200, 600);
      pen.drawImage(before, by, 0);
    });
  // Each place comes twice before the move or the return, so both a repeated picture and a sudden
  // change are read. Moved by 300, the axis begins at 1000 and still fits the page.
  const positions = [0, 0, 300, 300, 0].map(
    (by) => readChart({ picture: moved(by), title: "ES1!" }, own).observation.position,
  );
  expect(positions).toEqual([2, 2, 2, 2, 2]);
});
