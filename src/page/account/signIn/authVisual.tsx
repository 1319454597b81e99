/*
 * Draws the picture beside the sign-in panel: a mock recording window with a candle chart, a
 * session timeline and a notice, all of it made from constants. The only state is whether the
 * animation is paused, which becomes a class on the outer section; no script here starts or stops
 * any motion. The parts are hidden from screen readers except for the section's label and the
 * pause button. Candles, average and grid share one drawing area, so changing its size means
 * changing all three and the viewBox.
 */
import { Check, Command, Film, Monitor, Pause, Play, Scissors } from "lucide-react";
import { type CSSProperties, useState } from "react";
import { classes, IconButton } from "../../ui/index.ts";
import "../../guides/welcome/demos/demos.css";
import "./authVisual.css";

/** x, high, low, open, close in a drawing area of 432 × 232; smaller is higher. */
const AUTH_VISUAL_CANDLES = [
  [25, 165, 211, 174, 199],
  [45, 154, 199, 162, 186],
  [65, 169, 209, 181, 197],
  [85, 139, 189, 148, 181],
  [105, 131, 172, 140, 157],
  [125, 135, 177, 143, 166],
  [145, 112, 159, 119, 146],
  [165, 91, 138, 102, 126],
  [185, 106, 145, 116, 136],
  [205, 90, 135, 98, 125],
  [225, 67, 112, 77, 102],
  [245, 77, 122, 88, 109],
  [265, 69, 111, 77, 101],
  [285, 47, 94, 56, 83],
  [305, 58, 100, 70, 90],
  [325, 39, 83, 47, 73],
  [345, 22, 66, 31, 56],
  [365, 32, 72, 40, 63],
  [385, 17, 60, 25, 50],
  [405, 9, 51, 18, 40],
] as const;
/**
 * Climbs from the lower left at 0,214 to the upper right at 432,30. Each S mirrors the control
 * point before it, which keeps the joins smooth: 110,176 mirrored at 165,150 gives 220,124. Moving
 * one point therefore bends the next piece as well.
 */
const AVERAGE = "M0 214C70 200 110 176 165 150S260 108 305 88S380 48 432 30";
/**
 * Four horizontal lines cut the height of 232 into fifths, rounded to whole numbers, and five
 * vertical ones cut the width of 432 into sixths of 72.
 */
const GRID = "M0 46H432M0 93H432M0 139H432M0 186H432M72 0V232M144 0V232M216 0V232M288 0V232M360 0V232";
/**
 * Heights in pixels from 14 to 30 that look uneven but come out the same each time. Index 0 gives
 * 14, 1 gives 21, 2 gives 28, and 3 gives 18, because 21 % 17 is 4. As 7 and 17 share no factor, a
 * height returns only after 17 bars.
 */
const SESSION_BARS = Array.from({ length: 39 }, (_, index) => 14 + ((7 * index) % 17));

/** The picture beside the sign-in panel. Nothing in it is the user's data. */
export function AuthVisual() {
  // Kept in this component alone, so the animation is running again whenever the picture is
  // mounted anew.
  const [paused, setPaused] = useState(false);
  // In the chart a candle's body starts at the smaller of open and close and takes their distance
  // as its height, because an SVG rect cannot have a negative one: 174 and 199 give a top of 174
  // and a height of 25. Subtracting 4 from x centres the body, 8 wide, on its wick. Colour follows
  // the position in the list, with indexes 2, 6, 10, 14 and 18 drawn as losses, so new prices do
  // not recolour a candle. As x is also the key, it must differ between candles.
  return (
    <section
      className={classes("auth-visual", paused && "auth-visual--paused")}
      aria-label="Velmora trading journal"
    >
      <div className="auth-visual-brand" aria-hidden>
        <img src="./brand/velmora-mark-128.png" width={30} height={30} alt="" />
        Velmora
      </div>
      <div className="auth-visual-words" aria-hidden>
        <p>Your trading. The full picture.</p>
        <h2>
          Your edge.
          <br />
          <em>Captured.</em>
        </h2>
        <p>
          From the first entry to the final exit.
          <br />
          Keep the moments that make you better.
        </p>
      </div>

      <div className="demo auth-visual-stage" aria-hidden>
        <div className="demo-window auth-visual-window">
          <div className="demo-titlebar auth-visual-titlebar">
            <i />
            <i />
            <i />
            <span>
              Velmora / <b>Workspace</b>
            </span>
            <strong>
              <span className="auth-visual-light" />
              Recording
            </strong>
          </div>
          <div className="auth-visual-tools">
            <Monitor />
            <Film />
            <Scissors />
            <Command />
          </div>
          <div className="auth-visual-chart">
            <p>
              <b>ES</b> S&amp;P 500 E-mini <span>1m</span>
            </p>
            <div className="auth-visual-plot">
              <svg viewBox="0 0 432 232" preserveAspectRatio="none" aria-hidden>
                <path className="auth-visual-grid" d={GRID} />
                <path className="auth-visual-average" d={AVERAGE} />
                {AUTH_VISUAL_CANDLES.map(([x, high, low, open, close], index) => (
                  <g key={x} className={index % 4 === 2 ? "vl-loss" : "vl-profit"}>
                    <path d={`M${x} ${high}V${low}`} />
                    <rect
                      x={x - 4}
                      y={Math.min(open, close)}
                      width={8}
                      height={Math.abs(open - close)}
                      rx={1}
                    />
                  </g>
                ))}
              </svg>
              <span className="auth-visual-scan" />
              <span className="auth-visual-price vl-num">5,842.25</span>
              <span className="auth-visual-entry">Entry captured</span>
            </div>
            <p className="auth-visual-times vl-num">
              <span>09:30</span>
              <span>09:45</span>
              <span>10:00</span>
              <span>10:15</span>
            </p>
          </div>
          <div className="auth-visual-session">
            <p>
              Session timeline <span className="vl-num">00:24:18</span>
            </p>
            <div>
              {SESSION_BARS.map((height, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: the bars never change
                <i key={index} style={{ "--height": `${height}px` } as CSSProperties} />
              ))}
              <span className="auth-visual-selection" />
              <span className="auth-visual-playhead" />
            </div>
          </div>
        </div>
        <div className="demo-notice auth-visual-moment">
          <Play fill="currentColor" />
          <p>
            <strong>Moment captured.</strong>
            <span>Ready for your next review</span>
          </p>
          <Check className="vl-profit" />
        </div>
      </div>

      <div className="auth-visual-caption">
        <span aria-hidden>Every trade has a story. Keep yours.</span>
        <IconButton
          label={paused ? "Play preview animation" : "Pause preview animation"}
          variant="secondary"
          size="small"
          round
          className="auth-visual-pause"
          aria-pressed={paused}
          onClick={() => setPaused(!paused)}
        >
          {paused ? <Play /> : <Pause />}
        </IconButton>
      </div>
      <ol className="auth-visual-steps" aria-hidden>
        <li>
          <span>01</span> Record
        </li>
        <li>
          <span>02</span> Review
        </li>
        <li>
          <span>03</span> Refine
        </li>
      </ol>
    </section>
  );
}
