/*
 * Shows every entry of `templateDetails` as a toggle button holding a hand-made mock-up, looked up
 * by the entry's id in `MOCK_UPS`. The mock-ups are assembled from two small pieces, a grey bar
 * and a chart drawing, and contain no clip data. A click stores the id as `defaultTemplate`; which
 * card looks chosen depends on the `chosen` prop alone.
 */
import { Check } from "lucide-react";
import type { ReactNode } from "react";
import type { ClipTemplate } from "#model/clip.ts";
import { templateDetails } from "../logic/templates.ts";
import { useVelmoraStore } from "../store/index.ts";
import { Badge } from "../ui/index.ts";

/** How a trade's footage is cut: the four strategies, each as a mock-up without any figures. */
export function StrategyCards({ chosen }: { chosen: ClipTemplate }) {
  const updateSettings = useVelmoraStore((state) => state.updateSettings);
  // The id serves three ends here: the value saved on a click, the key into `MOCK_UPS` and the
  // ending of the `strategy-frame--` class. Renaming an id therefore also touches the style rules
  // and the saved settings.
  return (
    <div className="layouts">
      <p className="vl-muted">
        Editing strategies are not colour themes and not layouts: each one decides the hook, pacing, crop and
        result reveal of the cut. These previews are empty skeletons - no symbol, quantity, price or P&L
        appears until a real captured clip is opened.
      </p>
      <div className="strategies">
        {templateDetails.map(({ id, label, eyebrow, description, format }) => (
          <button
            key={id}
            type="button"
            className="strategy"
            aria-pressed={id === chosen}
            onClick={() => updateSettings({ defaultTemplate: id })}
          >
            <span className="strategy-stage">
              <span className={`strategy-frame strategy-frame--${id}`}>{MOCK_UPS[id]}</span>
            </span>
            <span className="strategy-line">
              <span className="vl-muted">{eyebrow}</span>
              <Badge>{format}</Badge>
            </span>
            <strong>{label}</strong>
            <span className="vl-muted">{description}</span>
            <span className="strategy-state">
              {id === chosen && <Check aria-hidden />}
              {id === chosen ? "Default strategy" : "Make default"}
            </span>
          </button>
        ))}
      </div>
    </div>
  );
}

/**
 * The width is a CSS length given by the mock-up, such as "24%". The bar stands for text and says
 * nothing itself, so it is hidden from screen readers.
 */
const Skel = ({ width, tall = false }: { width: string; tall?: boolean }) => (
  <span
    className={tall ? "strategy-skel strategy-skel--tall" : "strategy-skel"}
    style={{ width }}
    aria-hidden
  />
);

/**
 * The first two paths repeat one curve, from 0,126 to 320,31. The first closes it down to the
 * bottom edge at 154 to make an area, and the second leaves it open as the price line, so a change
 * to the curve must be made in both. Without a kept aspect ratio the drawing stretches to whatever
 * box the mock-up gives it.
 */
const ChartFrame = () => (
  <svg
    className="strategy-chart"
    viewBox="0 0 320 154"
    preserveAspectRatio="none"
    role="img"
    aria-label="Abstract layout placeholder for the clip's video frame"
  >
    <path d="M0 126C20 122 30 116 44 116s26 8 40 8 20-20 35-20 26 6 41 4 25-25 40-27 24 9 39 7 25-33 39-39 28-14 42-18V154H0z" />
    <path
      className="strategy-price"
      d="M0 126C20 122 30 116 44 116s26 8 40 8 20-20 35-20 26 6 41 4 25-25 40-27 24 9 39 7 25-33 39-39 28-14 42-18"
    />
    <path className="strategy-marks" d="M83 0V154M278 0V154" />
  </svg>
);

/**
 * These elements are created once, when the module loads, so `Skel` and `ChartFrame` have to be
 * defined above. `StrategyCards` can stand earlier because it reads the record only while
 * rendering. The `Record` type makes a template without a mock-up a type error.
 */
const MOCK_UPS: Record<ClipTemplate, ReactNode> = {
  clean: (
    <>
      <Skel width="24%" />
      <ChartFrame />
      <Skel width="38%" tall />
    </>
  ),
  vertical: (
    <>
      <Skel width="82%" tall />
      <Skel width="60%" tall />
      <ChartFrame />
      <Skel width="70%" tall />
    </>
  ),
  story: (
    <>
      <Skel width="90%" tall />
      <ChartFrame />
      <span className="strategy-beats">
        <Skel width="30%" tall />
        <Skel width="30%" tall />
        <Skel width="30%" tall />
      </span>
    </>
  ),
  square: (
    <>
      <ChartFrame />
      <Skel width="55%" tall />
    </>
  ),
};
