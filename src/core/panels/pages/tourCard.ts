/*
 * Fills and places the tour card, outlines the element that the current step speaks of and writes
 * the card's button presses to the console. Installing it sets the global update function, which
 * takes a step to show, or nothing to hide the card.
 */
import type { TutorialModel } from "#contract/panels.ts";
import { byId, show } from "./elements.ts";

declare global {
  var velmoraTutorialUpdate: (model?: TutorialModel | null) => void;
}

const GAP = 12;

/** The card that explains a panel step by step, beside the element that stays in view with it. */
export function installTourCard(prefix: string, anchor: HTMLElement, side: "below" | "above"): void {
  const card = byId("tour");
  const error = byId("tourError");
  const previous = byId<HTMLButtonElement>("tourPrevious");
  let outlined: HTMLElement | null = null;

  const place = () => {
    if (card.hidden) return;
    const { left, top, bottom } = anchor.getBoundingClientRect();
    // Leaves a gap on both sides of the card: with the anchor's bottom at 100 in a window 600
    // high, 476 remain.
    const room = side === "below" ? innerHeight - bottom - 2 * GAP : top - 2 * GAP;
    card.style.maxHeight = `${Math.max(0, room)}px`;
    // Measured only now, because the height limit just set may have shrunk the card.
    const { width, height } = card.getBoundingClientRect();
    const y = side === "below" ? bottom + GAP : Math.max(GAP, top - height - GAP);
    card.style.top = `${y}px`;
    // The left gap wins when the card is too wide for the window.
    card.style.left = `${Math.max(GAP, Math.min(left, innerWidth - width - GAP))}px`;
  };

  globalThis.velmoraTutorialUpdate = (model) => {
    // The old outline goes first, even when the tour ends.
    outlined?.classList.remove("tour-target");
    outlined = null;
    show(card, Boolean(model));
    if (!model) return;
    byId("tourCount").textContent = `${model.step + 1} / ${model.total}`;
    byId("tourTitle").textContent = model.title;
    byId("tourBody").textContent = model.body;
    error.textContent = model.persistenceError ?? "";
    show(error, Boolean(model.persistenceError));
    previous.disabled = model.step === 0;
    byId("tourNext").textContent = model.step + 1 === model.total ? "Done" : "Next";
    const target = document.getElementById(model.target);
    // A step whose target is absent or hidden is shown without an outline.
    if (target && !target.hidden) outlined = target;
    outlined?.classList.add("tour-target");
    place();
  };

  // A press on the card never begins a drag of what lies beneath it.
  card.addEventListener("pointerdown", (event) => event.stopPropagation());
  card.addEventListener("click", (event) => {
    const button = (event.target as Element).closest<HTMLElement>("[data-tour-action]");
    if (!button) return;
    event.stopPropagation();
    console.info(prefix + button.dataset.tourAction);
  });
  addEventListener("resize", place);
}
