/*
 * Draws the last stage of a clip's life: a clip card with the small sample chart, a finished
 * export, a notice of the post and a link. Everything is fixed markup, and neither the export nor
 * the link does anything. It imports demos.css itself because it uses no DemoWindow, through which
 * the other demos get that sheet; MarketChart does not bring it along. The logo has an empty alt
 * text, as it is only decoration.
 */
import { ArrowUpRight, Check, Download, Globe, Link, Play, Share2 } from "lucide-react";
import { MarketChart } from "./marketChart.tsx";
import "./demos.css";

export function SharingDemo() {
  return (
    <div className="demo sharing-demo">
      <div className="sharing-clip">
        <div className="sharing-row">
          <img src="./brand/velmora-mark-64.png" width={16} height={16} alt="" />
          <strong>Your trading story</strong>
          <Share2 />
        </div>
        <div className="sharing-chart">
          <MarketChart small />
          <span className="sharing-play">
            <Play fill="currentColor" />
          </span>
        </div>
        <div className="sharing-row">
          <span>ES · Long</span>
          <strong className="sharing-result">+$180.00</strong>
        </div>
      </div>
      <div className="demo-float sharing-export">
        <p>
          <Download />
          <strong>Export clip</strong>
        </p>
        <p>
          <span>1080p</span>
          <span>MP4</span>
          <Check />
        </p>
        <div className="sharing-progress">
          <i />
        </div>
        <b className="vl-profit">Ready to share</b>
      </div>
      <div className="demo-notice sharing-posted">
        <Globe />
        <p>
          <strong>Posted to your profile</strong>
          <span>Your trade has a home.</span>
        </p>
        <Check className="vl-profit" />
      </div>
      <div className="sharing-link">
        <Link />
        Share your Velmora
        <ArrowUpRight />
      </div>
    </div>
  );
}
