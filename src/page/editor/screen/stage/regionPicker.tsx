import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { Rect } from "#model/geometry.ts";
import { boxStyle } from "../../../logic/boxStyle.ts";
import { startDrag } from "../../../ui/index.ts";
import { addRegionElement } from "../../model/elements.ts";
import { MIN_REGION_FRACTION } from "../../model/limits.ts";
import { keyDrag, steppedRect } from "../../widgets/keyDrag.ts";
import { fractionOf, rectBetween, stageOf } from "../../widgets/stageBox.tsx";
import { useEditor } from "../context.ts";

/** The box that the keyboard starts from. */
const MIDDLE: Rect = { x: 0.4, y: 0.4, width: 0.2, height: 0.2 };

/** Lies over the stage while a region is being pinned, and takes the drag or the keys that draw it. */
export function RegionPicker() {
  const { document, screen } = useEditor();
  const [marquee, setMarquee] = useState<Rect>();
  const picker = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    picker.current!.focus();
    if (picker.current!.matches(":focus-visible")) setMarquee(MIDDLE);
  }, []);

  const pin = (rect: Rect) => {
    if (!screen.getState().picking) return;
    screen.setState({ picking: false });
    if (Math.min(rect.width, rect.height) < MIN_REGION_FRACTION)
      document.notify("Drag a box over the part of the video you want to pin.");
    else document.run((state) => addRegionElement(state, rect));
  };
  const draw = (press: PointerEvent) => {
    const stage = stageOf(press);
    const from = fractionOf(press, stage);
    let rect = rectBetween(from, from);
    startDrag(press, {
      onMove: ({ event }) => {
        rect = rectBetween(from, fractionOf(event, stage));
        setMarquee(rect);
      },
      onEnd: () => pin(rect),
    });
  };
  const drawByKey = (event: KeyboardEvent) => {
    keyDrag(event, (step) => setMarquee(steppedRect(marquee ?? MIDDLE, step)));
    if (event.key !== "Enter" || event.repeat) return;
    const stage = event.currentTarget.parentElement!;
    flushSync(() => pin(marquee ?? MIDDLE));
    stage.querySelector<HTMLElement>(".ce-region[aria-pressed=true]")?.focus();
  };

  return (
    <button
      ref={picker}
      type="button"
      className="ce-picker"
      aria-label="Pin this part of the video"
      onPointerDown={draw}
      onKeyDown={drawByKey}
    >
      {marquee && <span className="ce-marquee" style={boxStyle(marquee)} />}
    </button>
  );
}
