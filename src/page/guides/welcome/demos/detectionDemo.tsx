/*
 * Illustrates how a trade turns into a clip, with a scan over the sample chart, one notice for the
 * entry, one for the exit and a rail naming the stages. All parts are rendered together and no
 * state or timer exists here, so any appearance in sequence has to come from the style sheet
 * through the class names.
 */
import { Check, CheckCheck, Film, ScanLine, TrendingUp } from "lucide-react";
import { DemoWindow } from "./demoWindow.tsx";
import { MarketChart } from "./marketChart.tsx";

export function DetectionDemo() {
  return (
    <div className="demo detection-demo">
      <DemoWindow>
        <MarketChart />
        <div className="detection-scan" />
        <div className="demo-statusbar">
          <ScanLine />
          <span>Watching for your trade</span>
          <span className="detection-state">DETECTING</span>
        </div>
      </DemoWindow>
      <div className="demo-notice detection-entry">
        <TrendingUp />
        <p>
          <strong>Trade detected</strong>
          <span>ES · Long · 1 contract</span>
        </p>
        <em>Entry</em>
      </div>
      <div className="demo-notice detection-exit">
        <Film />
        <p>
          <strong>Your clip is ready</strong>
          <span>Entry to exit, captured.</span>
        </p>
        <CheckCheck className="vl-profit" />
      </div>
      <div className="detection-rail">
        <i />
        Trade opens
        <hr />
        <i />
        Trade closes
        <hr />
        <Check />
        Clip saved
      </div>
    </div>
  );
}
