import { Camera, ChartCandlestick } from "lucide-react";
import type { CSSProperties, ReactNode } from "react";
import type { ClipRecord } from "#model/clip.ts";
import { BLACK, parseCssColor, toCssColor } from "#model/colors.ts";
import { cameraSecondAt } from "#model/editing/cameraClock.ts";
import { effectiveRegion } from "#model/exporting/exportCanvas.ts";
import { FULL_SOURCE, type Rect } from "#model/geometry.ts";
import { type ClipLayout, fitOf, isMediaKind, type LayoutElement } from "#model/layouts/layout.ts";
import { layoutInWindow } from "#model/layouts/layoutInWindow.ts";
import { LAYOUT_FONT, LAYOUT_LINE_HEIGHT, layoutTextAt, layoutTextLook } from "#model/layouts/layoutText.ts";
import { EM_DASH } from "#model/tradeFigures.ts";
import { boxStyle, percent } from "../logic/boxStyle.ts";
import { exportFonts } from "../logic/exportFonts.ts";
import { canvasRatio, sortedByZ } from "../logic/layoutDocument.ts";
import { LAYOUT_ELEMENT_LABELS, NEVER_READ } from "../logic/layoutTables.ts";
import { clipMediaUrl, clipThumbnailUrl, clipWebcamUrl } from "../logic/mediaAddresses.ts";
import { classes } from "../ui/index.ts";
import { RecordingStill, VideoFrame } from "./videoFrame.tsx";
import "./layoutSurface.css";

export interface LayoutSurfaceProps {
  layout: ClipLayout;
  clip?: ClipRecord;
  /** Seconds from the start of the recording: unless given, 0, or for a still the middle. */
  atSeconds?: number;
  /** Draws the chart and the camera in place of this component. The layout must already hold the camera's place. */
  renderMedia?: (element: LayoutElement) => ReactNode;
  /** Pictures only, no videos: for lists of layouts. */
  still?: boolean;
  className?: string;
  style?: CSSProperties;
}

/** A miniature of the picture that an export through this layout shows. Everything in it is a fraction of its size. */
export function LayoutSurface(props: LayoutSurfaceProps) {
  const { clip, renderMedia, still = false, className, style } = props;
  const layout = clip ? layoutInWindow(props.layout, clip) : props.layout;
  const { atSeconds = still && clip ? clip.durationSeconds / 2 : 0 } = props;
  const background = toCssColor({ ...(parseCssColor(layout.background) ?? BLACK), a: 255 });
  return (
    <div
      className={classes("layout-surface", className)}
      data-aspect={layout.aspect}
      style={{ background, "--ratio": canvasRatio(layout.aspect), ...style } as CSSProperties}
    >
      {sortedByZ(layout.elements)
        .filter(({ hidden }) => !hidden)
        .map((element) =>
          isMediaKind(element.kind) ? (
            <div key={element.id} className="layout-element" style={placed(element)}>
              {renderMedia?.(element) ?? (
                <MediaElement element={element} clip={clip} atSeconds={atSeconds} still={still} />
              )}
            </div>
          ) : (
            <TextElement key={element.id} element={element} clip={clip} atSeconds={atSeconds} />
          ),
        )}
    </div>
  );
}

const placed = ({ rect, z, cornerRadius }: LayoutElement) => ({ ...boxStyle(rect, cornerRadius), zIndex: z });

interface ElementProps {
  element: LayoutElement;
  clip: ClipRecord | undefined;
  atSeconds: number;
}

function TextElement({ element, clip, atSeconds }: ElementProps) {
  const text = layoutTextAt(element, clip, atSeconds);
  if (element.kind === "text" ? text === undefined : !clip) {
    return (
      <div className="layout-element layout-placeholder" style={placed(element)}>
        <span>{LAYOUT_ELEMENT_LABELS[element.kind]}</span>
      </div>
    );
  }
  if (text === undefined) return null;
  const { x, y, fontSize, color, background, bold, align } = layoutTextLook(element);
  const style: CSSProperties = {
    left: percent(x),
    top: percent(y),
    zIndex: element.z,
    color: toCssColor(color),
    background: background && toCssColor(background),
    fontFamily: exportFonts(LAYOUT_FONT),
    fontSize: `${fontSize * 100}cqh`,
    fontWeight: bold ? 700 : 400,
    lineHeight: LAYOUT_LINE_HEIGHT,
  };
  return (
    <div
      className={`layout-text layout-text--${align}`}
      style={style}
      title={text.endsWith(EM_DASH) ? NEVER_READ[element.kind] : undefined}
    >
      {text}
    </div>
  );
}

/** The chart is always the recording: an export, and the thumbnail taken from one, has a layout burnt in already. */
function MediaElement({ element, clip, atSeconds, still }: ElementProps & { still: boolean }) {
  const isChart = element.kind === "chart";
  const video = clip && (isChart ? clipMediaUrl(clip.rawPath) : clipWebcamUrl(clip));
  const missing = isChart
    ? "No playable file has been written for this clip yet."
    : "No camera recording was captured with this trade.";
  const thumbnail = isChart && clip && !clip.exportPath ? clipThumbnailUrl(clip) : undefined;
  const fallback = thumbnail ? (
    <img
      src={thumbnail}
      alt={`${LAYOUT_ELEMENT_LABELS.chart} frame from the recorded clip`}
      style={framing(element)}
    />
  ) : (
    <div className="layout-no-media" data-kind={element.kind}>
      {isChart ? <ChartCandlestick /> : <Camera />}
      <span>{LAYOUT_ELEMENT_LABELS[element.kind]}</span>
      {!video && <small>{clip ? missing : "No clip is in context."}</small>}
    </div>
  );
  // For a still the thumbnail is enough, unless it was taken from an export.
  if (!video || (still && !(isChart && clip.exportPath))) return fallback;
  const Frame = still ? RecordingStill : VideoFrame;
  return (
    <Frame
      video={video}
      atSeconds={isChart ? atSeconds : Math.max(0, cameraSecondAt(clip, atSeconds))}
      style={framing(element, isChart ? effectiveRegion(clip.region) : undefined)}
      fallback={fallback}
    />
  );
}

/** As in an export: the capture region is cut out, then the element's crop, and what is left is fitted to the box. */
function framing(element: LayoutElement, region: Rect = FULL_SOURCE): CSSProperties {
  const { crop = FULL_SOURCE } = element;
  const left = region.x + crop.x * region.width;
  const top = region.y + crop.y * region.height;
  const shown = [left, top, crop.width * region.width, crop.height * region.height];
  const objectViewBox = `xywh(${shown.map(percent).join(" ")})`;
  const fit = fitOf(element);
  if (fit === "contain") return { objectViewBox, ...CONTAINED };
  return { objectViewBox, objectFit: "cover", objectPosition: fit === "fill-right" ? "right" : "center" };
}

/** Beside a crop, `object-fit: contain` shows what was cropped away. So the picture itself grows until it fills the box. */
const CONTAINED: CSSProperties = {
  position: "absolute",
  inset: 0,
  width: "auto",
  height: "auto",
  maxWidth: "100%",
  maxHeight: "100%",
  margin: "auto",
  zoom: 50,
};
