/*
 * Keeps a snapshot of the tour that applies now and of which of its steps have a visible element,
 * for a component to draw from. Observers and window events ask for a scan, at most one is queued
 * per animation frame, and its result reaches the state only if it differs from the last one.
 * Whether the tour panel is in the document decides how much counts as a difference: positions
 * matter only while it is there.
 */
import { useEffect, useState } from "react";
import type { TutorialId } from "#model/guides.ts";
import type { Box, Size } from "./placement.ts";
import { TUTORIALS } from "./tutorials.ts";

/** A step whose element is on screen. */
export interface TutorialTarget extends Box {
  /** The step's position in its tour. */
  index: number;
  element: HTMLElement;
}

export interface Screen {
  page: TutorialId;
  /** The tour of what is in front of the user: a dialog's own, else the page's. */
  tutorial: TutorialId;
  /**
   * In tour order, but with gaps: steps without a visible element are missing, so use index, not
   * the place in this array, to find the step.
   */
  targets: TutorialTarget[];
  otherModalOpen: boolean;
  viewport: Size;
}

const WATCHED_ATTRIBUTES = [
  "class",
  "style",
  "hidden",
  "aria-hidden",
  "aria-modal",
  "data-tour",
  "data-tour-surface",
];

/** What the tour can point at now. Looks again, once a frame at most, whenever the page moves or changes. */
export function useScreen(page: TutorialId): Screen | undefined {
  const [screen, setScreen] = useState<Screen>();

  useEffect(() => {
    let frame = 0;
    const scan = () => {
      // Cleared before reading, or scanSoon would take the finished frame for a pending one and
      // never scan again.
      frame = 0;
      const next = readScreen(page);
      // Handing back the previous object lets React skip the render when nothing relevant changed.
      setScreen((previous) => (previous && sameScreen(previous, next) ? previous : next));
    };
    const scanSoon = () => {
      // A pending request has a non-zero handle, so further calls before the frame runs do
      // nothing.
      frame ||= requestAnimationFrame(scan);
    };

    const changes = new MutationObserver((records) => {
      // What only moves, such as a playhead in every frame, matters to an open tour alone.
      const matters = ({ target, attributeName }: MutationRecord) =>
        (attributeName !== "style" || tourIsOpen()) && !isTourLayer(target);
      if (records.some(matters)) scanSoon();
    });
    changes.observe(document.body, {
      subtree: true,
      childList: true,
      attributes: true,
      attributeFilter: WATCHED_ATTRIBUTES,
    });
    const size = new ResizeObserver(scanSoon);
    size.observe(document.body);
    const events = ["resize", "load", "animationend", "transitionend"];
    // Listens in the capture phase, because load events of images and the like do not bubble up.
    for (const event of events) window.addEventListener(event, scanSoon, true);
    const followTargets = () => tourIsOpen() && scanSoon();
    window.addEventListener("scroll", followTargets, true);
    scanSoon();

    return () => {
      cancelAnimationFrame(frame);
      changes.disconnect();
      size.disconnect();
      for (const event of events) window.removeEventListener(event, scanSoon, true);
      window.removeEventListener("scroll", followTargets, true);
    };
  }, [page]);

  // Just after a change of page the state still holds the former page's snapshot, which must not
  // be shown for the new one.
  return screen?.page === page ? screen : undefined;
}

const isTourLayer = (node: Node) =>
  node instanceof Element && node.closest("[data-tutorial-ui='true']") !== null;

function readScreen(page: TutorialId): Screen {
  const surface = (name: string) => firstVisible(`[data-tour-surface="${name}"]`);
  const sourcePicker = surface("source-picker");
  // The source picker goes before the layout editor, and either goes before the page behind it.
  const tutorial = sourcePicker ? "source-picker" : surface("layout-editor") ? "layout-editor" : page;
  return {
    page,
    tutorial,
    targets: TUTORIALS[tutorial].steps.flatMap((step, index) => {
      const element = firstVisible(step.target);
      if (!element) return [];
      const { left, top, width, height } = element.getBoundingClientRect();
      return width < 1 || height < 1 ? [] : [{ index, element, left, top, width, height }];
    }),
    otherModalOpen: [...document.querySelectorAll("[aria-modal='true']")].some(
      (modal) => !sourcePicker?.contains(modal) && visible(modal),
    ),
    viewport: { width: window.innerWidth, height: window.innerHeight },
  };
}

const firstVisible = (selector: string): HTMLElement | undefined =>
  [...document.querySelectorAll<HTMLElement>(selector)].find(visible);

function visible(element: Element): boolean {
  // Looks at the ancestors too, so everything inside a hidden or inert container counts as
  // invisible.
  if (element.closest("[hidden], [aria-hidden='true'], [inert]")) return false;
  const { display, visibility } = getComputedStyle(element);
  return display !== "none" && visibility !== "hidden" && element.getClientRects().length > 0;
}

function sameScreen(one: Screen, other: Screen): boolean {
  return (
    one.tutorial === other.tutorial &&
    one.page === other.page &&
    one.otherModalOpen === other.otherModalOpen &&
    one.viewport.width === other.viewport.width &&
    one.viewport.height === other.viewport.height &&
    one.targets.length === other.targets.length &&
    one.targets.every((target, position) => sameTarget(target, other.targets[position]!))
  );
}

/**
 * While no tour is open, boxes may differ and still count as the same, so stored positions can be
 * out of date then.
 */
const sameTarget = (one: TutorialTarget, other: TutorialTarget) =>
  one.index === other.index && one.element === other.element && (!tourIsOpen() || sameBox(one, other));

/** Only an open tour needs the places of its targets. Without one, scrolling must not have the page drawn again. */
const tourIsOpen = () => document.getElementById("velmora-tutorial-panel") !== null;

const sameBox = (one: Box, other: Box) =>
  one.left === other.left &&
  one.top === other.top &&
  one.width === other.width &&
  one.height === other.height;
