import { type PointerEvent, useState } from "react";
import { MIN_REGION_FRACTION } from "#model/editing/pinnedRegion.ts";
import type { Rect } from "#model/geometry.ts";
import { boxStyle } from "../../../logic/boxStyle.ts";
import { startDrag } from "../../../ui/index.ts";
import { addRegionElement } from "../../model/elements.ts";
import { fractionOf, rectBetween, stageOf } from "../../widgets/stageBox.tsx";
import { useEditor } from "../context.ts";

/** Lies over the stage while a region is being pinned, and takes the drag that draws it. */
export function RegionPicker() {
  const { document, screen } = useEditor();
  const [marquee, setMarquee] = useState<Rect>();

  const draw = (press: PointerEvent) => {
    const stage = stageOf(press);
    const from = fractionOf(press, stage);
    let rect = rectBetween(from, from);
    startDrag(press, {
      onMove: ({ event }) => {
        rect = rectBetween(from, fractionOf(event, stage));
        setMarquee(rect);
      },
      onEnd: () => {
        if (!screen.getState().picking) return;
        screen.setState({ picking: false });
        if (Math.min(rect.width, rect.height) < MIN_REGION_FRACTION)
          document.notify("Drag a box over the part of the video you want to pin.");
        else document.run((state) => addRegionElement(state, rect));
      },
    });
  };
  return (
    <div className="ce-picker" onPointerDown={draw}>
      {marquee && <span className="ce-marquee" style={boxStyle(marquee)} />}
    </div>
  );
}
