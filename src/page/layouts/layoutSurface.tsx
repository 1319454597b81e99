import { Camera, ChartCandlestick } from "lucide-react";
import { type CSSProperties, type ReactNode, useEffect, useRef, useState } from "react";
import type { ClipRecord } from "#model/clip.ts";
import type { Rect } from "#model/geometry.ts";
import type { ClipLayout, LayoutElement } from "#model/layout.ts";
import { canvasRatio, FULL_CROP, sortedByZ } from "../logic/layoutDocument.ts";
import { isMediaKind, LAYOUT_ELEMENT_LABELS } from "../logic/layoutTables.ts";
import { clipThumbnailUrl, clipVideoUrl, clipWebcamUrl } from "../logic/mediaAddresses.ts";
import { classes } from "../ui/index.ts";
import { resolveElementValue } from "./elementValue.ts";
import "./layoutSurface.css";

export interface LayoutSurfaceProps {
  layout: ClipLayout;
  clip?: ClipRecord;
  /** Seconds from the start of the clip's video. */
  atSeconds?: number;
  /** Draws the chart and the camera in the surface's stead. */
  renderMedia?: (element: LayoutElement) => ReactNode;
  /** Pictures only, no videos: for lists of layouts. */
  still?: boolean;
  className?: string;
  style?: CSSProperties;
}

/** A miniature of the picture that an export through this layout shows. Everything in it is a fraction of its size. */
export function LayoutSurface(props: LayoutSurfaceProps) {
  const { layout, clip, atSeconds = 0, renderMedia, still = false, className, style } = props;
  return (
    <div
      className={classes("layout-surface", className)}
      data-aspect={layout.aspect}
      style={{ background: layout.background, aspectRatio: canvasRatio(layout.aspect), ...style }}
    >
      {sortedByZ(layout.elements)
        .filter((element) => !element.hidden)
        .map((element) => {
          if (!isMediaKind(element.kind)) {
            return <TextElement key={element.id} element={element} clip={clip} atSeconds={atSeconds} />;
          }
          return (
            <div key={element.id} className="layout-element" style={boxStyle(element)}>
              {renderMedia?.(element) ?? (
                <MediaElement element={element} clip={clip} atSeconds={atSeconds} still={still} />
              )}
            </div>
          );
        })}
    </div>
  );
}

const percent = (fraction: number) => `${fraction * 100}%`;

/** A radius of half the shorter side makes a circle of a box that is square on the canvas, at every size. */
function boxStyle({ rect, z, cornerRadius: radius }: LayoutElement): CSSProperties {
  return {
    left: percent(rect.x),
    top: percent(rect.y),
    width: percent(rect.width),
    height: percent(rect.height),
    zIndex: z,
    ...(radius && {
      borderRadius: `min(${rect.width * radius * 100}cqw, ${rect.height * radius * 100}cqh)`,
    }),
  };
}

interface ElementProps {
  element: LayoutElement;
  clip: ClipRecord | undefined;
  atSeconds: number;
}

const DEFAULT_FONT_SIZE = 0.05;

function TextElement({ element, clip, atSeconds }: ElementProps) {
  const { caption, value, tone, absentReason } = resolveElementValue(element, clip, atSeconds);
  const { kind, color, background, fontSize = DEFAULT_FONT_SIZE, bold, align = "left" } = element;
  if (kind === "text" ? !value : !clip) {
    return (
      <div className="layout-element layout-placeholder" style={boxStyle(element)}>
        <span>{LAYOUT_ELEMENT_LABELS[kind]}</span>
      </div>
    );
  }
  const style: CSSProperties = {
    ...boxStyle(element),
    color,
    background,
    fontSize: `${fontSize * 100}cqh`,
    fontWeight: bold ? 700 : 500,
    textAlign: align,
  };
  return (
    <div className="layout-element layout-readout" style={style}>
      {caption && <span className="layout-caption">{caption}</span>}
      {value ? (
        <span className={classes("layout-value vl-num", !color && `layout-value--${tone}`)}>{value}</span>
      ) : (
        <span className="layout-absent" title={absentReason}>
          —
        </span>
      )}
    </div>
  );
}

function MediaElement({ element, clip, atSeconds, still }: ElementProps & { still: boolean }) {
  const isChart = element.kind === "chart";
  const video = clip && (isChart ? clipVideoUrl(clip) : clipWebcamUrl(clip));
  const noFile = isChart
    ? "No playable file has been written for this clip yet."
    : "No camera recording was captured with this trade.";
  return (
    <MediaFrame
      video={still ? undefined : video}
      poster={isChart && clip ? clipThumbnailUrl(clip) : undefined}
      atSeconds={isChart ? atSeconds : Math.max(0, atSeconds - (clip?.webcamOffsetSeconds ?? 0))}
      fit={element.fit}
      crop={element.crop}
      label={LAYOUT_ELEMENT_LABELS[element.kind]}
      icon={isChart ? <ChartCandlestick /> : <Camera />}
      reason={clip ? (video ? undefined : noFile) : "No clip is in context."}
    />
  );
}

interface MediaFrameProps {
  video: string | undefined;
  poster: string | undefined;
  atSeconds: number;
  fit?: "cover" | "contain";
  crop?: Rect;
  label: string;
  icon: ReactNode;
  reason: string | undefined;
}

/** A video this near to its moment is left alone. */
const SEEK_SLACK_SECONDS = 0.08;

/** One frame of a video, else its still, else why there is neither. */
function MediaFrame({ video, poster, atSeconds, fit = "cover", crop, label, icon, reason }: MediaFrameProps) {
  const [failed, setFailed] = useState<string>();
  const player = useRef<HTMLVideoElement>(null);
  const seek = () => {
    const element = player.current;
    if (!element || element.readyState < HTMLMediaElement.HAVE_METADATA) return;
    if (Math.abs(element.currentTime - atSeconds) > SEEK_SLACK_SECONDS) element.currentTime = atSeconds;
  };
  useEffect(seek);

  if (video && video !== failed) {
    return (
      <video
        ref={player}
        src={video}
        muted
        preload="metadata"
        style={cropStyle(crop, fit)}
        onLoadedMetadata={seek}
        onError={() => setFailed(video)}
      />
    );
  }
  if (poster) {
    return <img src={poster} alt={`${label} frame from the recorded clip`} style={cropStyle(crop, fit)} />;
  }
  return (
    <div className="layout-no-media">
      {icon}
      <span>{label}</span>
      {reason && <small>{reason}</small>}
    </div>
  );
}

const SMALLEST_CROP = 0.01;

/** Scales the whole picture so that its cropped part exactly fills the box. */
function cropStyle(crop: Rect = FULL_CROP, objectFit: "cover" | "contain"): CSSProperties {
  const width = Math.max(SMALLEST_CROP, crop.width);
  const height = Math.max(SMALLEST_CROP, crop.height);
  return {
    objectFit,
    width: percent(1 / width),
    height: percent(1 / height),
    left: percent(-crop.x / width),
    top: percent(-crop.y / height),
  };
}
