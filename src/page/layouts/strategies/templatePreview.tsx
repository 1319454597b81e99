import { Check } from "lucide-react";
import type { ReactNode } from "react";
import type { ClipTemplate } from "#model/clip.ts";
import { templateDetails } from "../../logic/templates.ts";
import { classes } from "../../ui/index.ts";
import { ChartFrame } from "./chartFrame.tsx";
import "./templatePreview.css";

/** A mock-up of how a strategy frames a trade. A bar stands wherever a value would, so that no number is made up. */
export function TemplatePreview({ template, active }: { template: ClipTemplate; active: boolean }) {
  const { name, MockUp } = MOCK_UPS[template];
  return (
    <figure className="mock" aria-label={`${name} clip layout skeleton, no trade data`}>
      <div className="mock-frame">
        <div className={`mock-canvas mock-canvas--${template}`}>
          <MockUp />
        </div>
        {active && (
          <span className="mock-selected">
            <Check aria-hidden />
            Selected
          </span>
        )}
      </div>
      <figcaption className="mock-row">
        <span>{name}</span>
        <span>{templateDetails.find(({ id }) => id === template)?.format}</span>
      </figcaption>
    </figure>
  );
}

const Skel = ({ width, tall }: { width: number | string; tall?: boolean }) => (
  <span className={classes("mock-skel", tall && "mock-skel--tall")} style={{ width }} aria-hidden />
);

const Row = ({ children }: { children: ReactNode }) => <div className="mock-row">{children}</div>;

const CleanPreview = () => (
  <>
    <Row>
      <span className="mock-brand">
        <b>VL</b>Velmora
      </span>
      <Skel width={54} />
    </Row>
    <ChartFrame>
      <span className="mock-pill mock-pill--dot mock-entry">Entry marker</span>
      <span className="mock-pill mock-pill--dot mock-exit">Exit marker</span>
    </ChartFrame>
    <Row>
      <Skel width={34} tall />
      <Skel width={74} />
      <span className="mock-result">
        <small>Realized P&L</small>
        <Skel width={62} tall />
      </span>
    </Row>
    <small className="mock-signature">Entry to exit, nothing extra</small>
  </>
);

const VerticalPreview = () => (
  <>
    <Row>
      <span className="mock-pill">9:16 · AUTO CROP</span>
      <span className="mock-pill mock-pill--dot">RESULT CARD</span>
    </Row>
    <div className="mock-stack">
      <Skel width={52} />
      <Skel width="82%" tall />
      <Skel width="60%" tall />
    </div>
    <ChartFrame>
      <span className="mock-pill mock-entry">Entry</span>
      <span className="mock-pill mock-pill--accent mock-exit">Exit</span>
    </ChartFrame>
    <div className="mock-stack">
      <small className="mock-kicker">Trade result</small>
      <Skel width={88} tall />
      <span className="mock-dots">
        <Skel width={48} />
        <i />
        <Skel width={40} />
      </span>
    </div>
    <Row>
      <small>Made with Velmora</small>
      <span className="mock-dots mock-dots--progress">
        <i />
        <i />
        <i />
      </span>
    </Row>
  </>
);

const StoryPreview = () => (
  <>
    <Row>
      <small className="mock-kicker">THE TRADE</small>
      <span className="mock-pill">STORY CUT</span>
    </Row>
    <ChartFrame>
      <small className="mock-pressure">Pressure window</small>
    </ChartFrame>
    <div className="mock-stack mock-hook">
      <small className="mock-kicker">OPENING BEAT</small>
      <Skel width="90%" tall />
      <Skel width="66%" tall />
      <small>The story cut opens on the tensest moment, then returns to the entry.</small>
    </div>
    <div className="mock-beats">
      <Beat number="01" name="Entry" marker="entry" />
      <Beat number="02" name="Pressure" marker="danger" />
      <Beat number="03" name="Exit" marker="exit" />
    </div>
    <Row>
      <Skel width={48} />
      <Skel width={42} />
      <Skel width={40} />
    </Row>
  </>
);

const Beat = ({
  number,
  name,
  marker,
}: {
  number: string;
  name: string;
  marker: "entry" | "danger" | "exit";
}) => (
  <div className={`mock-beat mock-beat--${marker}`}>
    <small className="mock-row">
      {number}
      {marker === "entry" && <Check aria-hidden />}
    </small>
    <b>{name}</b>
    <small>Detected {marker} marker</small>
    {marker === "exit" && <Skel width={46} />}
  </div>
);

const SquarePreview = () => (
  <>
    <Skel width={54} />
    <ChartFrame />
    <Row>
      <Skel width={44} />
      <Skel width={62} />
    </Row>
  </>
);

const MOCK_UPS: Record<ClipTemplate, { name: string; MockUp: () => ReactNode }> = {
  clean: { name: "Clean", MockUp: CleanPreview },
  vertical: { name: "Vertical", MockUp: VerticalPreview },
  story: { name: "Story", MockUp: StoryPreview },
  square: { name: "Square", MockUp: SquarePreview },
};
