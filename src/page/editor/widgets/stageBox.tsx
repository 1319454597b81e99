import type { PointerEvent, ReactNode } from "react";
import { clamp } from "#model/clamp.ts";
import type { Rect } from "#model/geometry.ts";
import { boxStyle } from "../../logic/boxStyle.ts";
import { classes, startDrag } from "../../ui/index.ts";

interface Point {
  x: number;
  y: number;
}

export const stageOf = (press: PointerEvent): DOMRect =>
  press.currentTarget.closest(".ce-stage")!.getBoundingClientRect();

export const fractionOf = (pointer: { clientX: number; clientY: number }, box: DOMRect): Point => ({
  x: clamp((pointer.clientX - box.left) / box.width || 0, 0, 1),
  y: clamp((pointer.clientY - box.top) / box.height || 0, 0, 1),
});

export const rectBetween = (a: Point, b: Point): Rect => ({
  x: Math.min(a.x, b.x),
  y: Math.min(a.y, b.y),
  width: Math.abs(a.x - b.x),
  height: Math.abs(a.y - b.y),
});

/**
 * The box from a fixed corner to the pointer. With a `ratio` it keeps that: it reaches the pointer only in the direction
 * in which that is farther away, and ends at the edge of the stage.
 */
function boxTo(anchor: Point, pointer: Point, ratio?: number): Rect {
  if (!ratio) return rectBetween(anchor, pointer);
  const [right, down] = [pointer.x >= anchor.x, pointer.y >= anchor.y];
  const room = Math.min(right ? 1 - anchor.x : anchor.x, (down ? 1 - anchor.y : anchor.y) * ratio);
  const reach = Math.max(Math.abs(pointer.x - anchor.x), Math.abs(pointer.y - anchor.y) * ratio);
  const width = Math.min(reach, room);
  const height = width / ratio;
  return {
    x: right ? anchor.x : anchor.x - width,
    y: down ? anchor.y : anchor.y - height,
    width,
    height,
  };
}

const CORNERS = ["nw", "ne", "sw", "se"] as const;

export interface StageBoxProps {
  label: string;
  frame: Rect;
  cornerRadius: number;
  selected: boolean;
  className: string;
  /** Its corners resize it without changing its proportions. */
  keepsProportions?: boolean;
  onSelect(): void;
  /** `onFrame` hears of each move of a drag, `onCommit` of its end. */
  onFrame(frame: Rect): void;
  onCommit(): void;
  children?: ReactNode;
}

/** A box on the stage that the pointer moves, and resizes by its corners while it is selected. */
export function StageBox(props: StageBoxProps) {
  const { label, frame, cornerRadius, selected, className, onSelect, onFrame, onCommit, children } = props;
  const ratio = props.keepsProportions ? frame.width / frame.height : undefined;

  const drag = (press: PointerEvent, frameAt: (pointer: Point) => Rect) => {
    const stage = stageOf(press);
    press.stopPropagation();
    onSelect();
    startDrag(press, {
      thresholdPx: 1,
      onMove: ({ event }) => onFrame(frameAt(fractionOf(event, stage))),
      onEnd: onCommit,
    });
  };
  const move = (press: PointerEvent) => {
    const grabbed = fractionOf(press, stageOf(press));
    drag(press, ({ x, y }) => ({
      ...frame,
      x: clamp(frame.x + x - grabbed.x, 0, 1 - frame.width),
      y: clamp(frame.y + y - grabbed.y, 0, 1 - frame.height),
    }));
  };
  const resize = (press: PointerEvent, corner: (typeof CORNERS)[number]) => {
    const anchor = {
      x: frame.x + (corner.includes("w") ? frame.width : 0),
      y: frame.y + (corner.includes("n") ? frame.height : 0),
    };
    drag(press, (pointer) => boxTo(anchor, pointer, ratio));
  };

  return (
    <button
      type="button"
      className={classes("ce-box", className)}
      aria-label={label}
      aria-pressed={selected}
      style={boxStyle(frame, cornerRadius)}
      onPointerDown={move}
      onClick={onSelect}
    >
      {children}
      {selected &&
        CORNERS.map((corner) => (
          <span
            key={corner}
            className={`ce-handle ce-handle--${corner}`}
            onPointerDown={(press) => resize(press, corner)}
          />
        ))}
    </button>
  );
}
