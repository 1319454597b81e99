import {
  REGION_LINES,
  type RegionDrag,
  type RegionGesture,
  type RegionPageUpdate,
} from "#contract/panels.ts";
import { byId, show, tell } from "./elements.ts";
import { followDrags } from "./pressAndDrag.ts";
import { installTourCard } from "./tourCard.ts";

declare global {
  var velmoraRegionUpdate: (update: RegionPageUpdate) => void;
}

/** The region picker's page: draws the rectangle that the core says and tells it where the pointer goes. */

/** A smaller rectangle has no room for its figures. */
const READOUT_MIN = { width: 220, height: 90 };

const region = byId("region");
const bar = byId("bar");
const chips = byId("presets");

installTourCard(REGION_LINES.tutorial, bar, "above");
const send = (intent: object) => tell(REGION_LINES.intent, intent);

globalThis.velmoraRegionUpdate = (update) => {
  const { rect, inSight, preset, presets, sizeLabel, ratioLabel, dragging, tutorial } = update;
  if (chips.childElementCount !== presets.length) chips.replaceChildren(...presets.map(createChip));
  for (const chip of chips.children)
    chip.ariaPressed = String((chip as HTMLElement).dataset.preset === preset);
  for (const [side, value] of Object.entries({
    left: rect.x,
    top: rect.y,
    width: rect.width,
    height: rect.height,
  }))
    region.style.setProperty(side, `${value}px`);
  // The text may only break before its brackets, with the pixels above and the points below.
  byId("sizeLabel").textContent = sizeLabel.replaceAll(/ (?!\()/g, "\u00a0");
  byId("ratioLabel").textContent = ratioLabel;
  show(byId("readout"), rect.width > READOUT_MIN.width && rect.height > READOUT_MIN.height);
  // The buttons stay within the display's edges. The picker takes no keys, so without them nobody could go on.
  bar.style.left = `${inSight.x + inSight.width / 2}px`;
  bar.style.marginBottom = `max(0px, 100vh - ${inSight.y + inSight.height}px)`;
  bar.classList.toggle("dragging", dragging);
  velmoraTutorialUpdate(tutorial);
};

function createChip({ id, label }: RegionPageUpdate["presets"][number]): HTMLElement {
  const chip = document.createElement("button");
  chip.type = "button";
  chip.dataset.preset = id;
  chip.textContent = label;
  chip.addEventListener("click", () => send({ type: "preset", preset: id }));
  return chip;
}

byId("confirm").addEventListener("click", () => send({ type: "confirm" }));
byId("cancel").addEventListener("click", () => send({ type: "cancel" }));
byId("replay").addEventListener("click", () => console.info(`${REGION_LINES.tutorial}replay`));

const tellDrag = (drag: RegionDrag) => tell(REGION_LINES.drag, drag);

followDrags(document.documentElement, {
  begins({ target, clientX: x, clientY: y }) {
    const pressed = target as Element;
    if (pressed.closest("#bar, #tour")) return false;
    const gesture = pressed.closest<HTMLElement>("[data-gesture]")?.dataset.gesture ?? "draw";
    tellDrag({ phase: "start", gesture: gesture as RegionGesture, x, y });
    return true;
  },
  moves: ({ clientX: x, clientY: y }) => tellDrag({ phase: "move", x, y }),
  ends: () => tellDrag({ phase: "end" }),
});
