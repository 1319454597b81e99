/*
 * Draws a pretend recording session from fixed markup: the sample chart in a drawn window, with a
 * selection frame, a recording bar and a labelled pointer as siblings after it. The frame rate and
 * the elapsed time are plain text and measure nothing.
 */
import { AudioLines, CircleDot, MousePointer2, Video } from "lucide-react";
import { DemoWindow, FrameHandles } from "./demoWindow.tsx";
import { MarketChart } from "./marketChart.tsx";

export function CaptureDemo() {
  return (
    <div className="demo capture-demo">
      <DemoWindow>
        <MarketChart />
        <div className="demo-statusbar">
          <CircleDot />
          <span>Live chart</span>
          <span className="vl-num">60 FPS</span>
        </div>
      </DemoWindow>
      <div className="capture-frame">
        <span>SELECTED WINDOW</span>
        <FrameHandles />
      </div>
      <div className="demo-float capture-bar">
        <i className="capture-light" />
        <strong>Recording your window</strong>
        <span className="vl-num">00:12</span>
        <Video />
        <AudioLines />
      </div>
      <div className="capture-pointer">
        <MousePointer2 />
        <span>Your trading window</span>
      </div>
    </div>
  );
}
