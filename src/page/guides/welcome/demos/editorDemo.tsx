/*
 * Draws a mock clip editor: a toolbar, the small sample chart under a crop frame, a timeline and
 * three format labels. Nothing in it responds to input; the ruler times, the result and the
 * highlighted 9:16 format are fixed in the markup.
 */
import { AudioLines, LayoutTemplate, Monitor, Scissors, Smartphone, Sparkles, Square } from "lucide-react";
import { DemoWindow, FrameHandles } from "./demoWindow.tsx";
import { MarketChart } from "./marketChart.tsx";

/**
 * Ten strings, video-0 to video-9, that serve only as React keys for empty elements. The length
 * sets how many blocks the video track shows. Being made once at module level, the keys are the
 * same for every render.
 */
const VIDEO_BLOCKS = Array.from({ length: 10 }, (_, index) => `video-${index}`);
/**
 * Seven bars for the audio track, made in the same way.
 */
const WAVES = Array.from({ length: 7 }, (_, index) => `wave-${index}`);

export function EditorDemo() {
  return (
    <div className="demo editor-demo">
      <DemoWindow title="Velmora · Clip editor">
        <div className="editor-tools">
          <span>
            <Scissors />
            Source timeline
          </span>
          <span>
            <LayoutTemplate />
            Layouts
          </span>
          <b>
            <Sparkles />
            Auto Edit
          </b>
        </div>
        <div className="editor-canvas">
          <MarketChart small />
          <span className="editor-result">
            ES <b className="vl-profit">+$180.00</b>
          </span>
          <div className="editor-crop">
            <FrameHandles />
          </div>
        </div>
        <div className="editor-timeline">
          <div className="editor-ruler vl-num">
            <span>00:00</span>
            <span>00:15</span>
            <span>00:30</span>
            <span>00:45</span>
          </div>
          <div className="editor-video">
            {VIDEO_BLOCKS.map((block) => (
              <i key={block} />
            ))}
          </div>
          <div className="editor-audio">
            <AudioLines />
            {WAVES.map((wave) => (
              <i key={wave} />
            ))}
          </div>
          <div className="editor-playhead" />
        </div>
      </DemoWindow>
      <div className="editor-formats">
        <span>
          <Monitor />
          16:9
        </span>
        <b>
          <Smartphone />
          9:16
        </b>
        <span>
          <Square />
          1:1
        </span>
      </div>
    </div>
  );
}
