import { Maximize2 } from "lucide-react";
import type { ReactNode } from "react";
import "./demos.css";

export interface DemoWindowProps {
  title?: string;
  children: ReactNode;
}

/** A drawn desktop window for the illustrations. */
export function DemoWindow({ title = "TradingView · ES1!", children }: DemoWindowProps) {
  return (
    <div className="demo-window">
      <div className="demo-titlebar">
        <i />
        <i />
        <i />
        <span>{title}</span>
        <Maximize2 />
      </div>
      {children}
    </div>
  );
}

/** The square handles at the corners of a frame. */
export function FrameHandles() {
  return (
    <>
      <i className="demo-handle demo-handle--nw" />
      <i className="demo-handle demo-handle--ne" />
      <i className="demo-handle demo-handle--sw" />
      <i className="demo-handle demo-handle--se" />
    </>
  );
}
