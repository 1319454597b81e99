import { ArrowLeft, ArrowRight, CircleHelp, X } from "lucide-react";
import { type KeyboardEvent, type RefObject, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import type { TutorialId, TutorialProgress } from "#model/guides.ts";
import { Button, IconButton } from "../../ui/index.ts";
import { needsScrolling, positionTutorial, type Size, spotlight } from "./placement.ts";
import { TUTORIALS } from "./tutorials.ts";
import type { Screen, TutorialTarget } from "./useScreen.ts";
import "./tutorialPanel.css";

const UNMEASURED: Size = { width: 350, height: 240 };
const DESCRIPTION_ID = "velmora-tutorial-description";

export interface TutorialPanelProps {
  tutorial: TutorialId;
  target: TutorialTarget;
  screen: Screen;
  saving: boolean;
  problem?: string;
  /** Set by whoever wants the panel to take the focus when it next draws a step. */
  focusPanel: RefObject<boolean>;
  save: (progress: TutorialProgress) => Promise<boolean>;
}

/** One step: a spotlight on its target and a panel beside it. Every move is stored first; the panel follows. */
export function TutorialPanel({
  tutorial,
  target,
  screen: { targets, viewport },
  saving,
  problem,
  focusPanel,
  save,
}: TutorialPanelProps) {
  const { title, steps } = TUTORIALS[tutorial];
  const step = steps[target.index]!;
  const position = targets.indexOf(target);
  const next = targets[position + 1];
  const previous = targets[position - 1];

  const panel = useRef<HTMLDivElement>(null);
  const size = useMeasuredSize(panel);
  const place = positionTutorial(target, size, viewport, step.placement);

  const broughtIntoView = useRef("");
  const stepKey = `${tutorial}/${step.id}`;
  useLayoutEffect(() => {
    // Measured anew: `target` may hold an older position, since scrolling updates it only while a tour is open.
    if (
      broughtIntoView.current !== stepKey &&
      needsScrolling(target.element.getBoundingClientRect(), viewport)
    ) {
      bringIntoView(target.element, panel.current!.offsetHeight);
    }
    broughtIntoView.current = stepKey;
    if (focusPanel.current) panel.current?.focus({ preventScroll: true });
    focusPanel.current = false;
  }, [stepKey, target, viewport, focusPanel]);

  const goTo = (other: TutorialTarget) => {
    focusPanel.current = true;
    void save({ status: "active", step: steps[other.index]!.id });
  };
  const forward = () => (next ? goTo(next) : void save({ status: "completed", step: step.id }));
  const back = () => previous && goTo(previous);
  const skip = async () => {
    const hadFocus = panel.current?.contains(document.activeElement);
    if ((await save({ status: "skipped", step: step.id })) && hadFocus) {
      target.element.focus({ preventScroll: true });
    }
  };

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Tab") event.stopPropagation();
    const act = { Escape: skip, ArrowRight: forward, ArrowLeft: back }[event.key];
    if (!act) return;
    event.preventDefault();
    void act();
  };

  return createPortal(
    <div className="tutorial" data-tutorial-ui="true">
      <div className="tutorial-spotlight" style={{ ...spotlight(target, viewport) }} aria-hidden />
      <div
        ref={panel}
        id="velmora-tutorial-panel"
        role="dialog"
        aria-label={`${title} tutorial`}
        aria-describedby={DESCRIPTION_ID}
        tabIndex={-1}
        className="tutorial-panel"
        style={{ left: place.left, top: place.top }}
        onKeyDown={onKeyDown}
      >
        <header>
          <CircleHelp aria-hidden />
          <span>{title}</span>
          <IconButton
            className="tutorial-close"
            label="Skip tutorial"
            size="small"
            disabled={saving}
            onClick={skip}
          >
            <X />
          </IconButton>
        </header>
        <div aria-live="polite" aria-atomic="true">
          <h2>{step.title}</h2>
          <p id={DESCRIPTION_ID}>{step.body}</p>
        </div>
        {problem && (
          <p className="tutorial-problem" role="alert">
            {problem}
          </p>
        )}
        <div
          className="tutorial-progress"
          role="img"
          aria-label={`Step ${position + 1} of ${targets.length}`}
        >
          {targets.map((present) => (
            <i key={present.index} className={present === target ? "tutorial-current" : undefined} />
          ))}
          <span className="vl-num">
            {position + 1} / {targets.length}
          </span>
        </div>
        <footer>
          <Button variant="ghost" size="small" disabled={saving} onClick={skip}>
            Skip tutorial
          </Button>
          <Button size="small" icon={<ArrowLeft />} disabled={saving || !previous} onClick={back}>
            Previous
          </Button>
          <Button size="small" variant="primary" disabled={saving} onClick={forward}>
            {saving ? "Saving…" : next ? "Next" : "Done"}
            {!saving && next && <ArrowRight />}
          </Button>
        </footer>
      </div>
    </div>,
    document.body,
  );
}

/** Scrolls to the element. One too tall to fit beside the panel begins just below it, so that its heading shows. */
function bringIntoView(element: HTMLElement, panelHeight: number) {
  const fillsWindow = element.offsetHeight + panelHeight > window.innerHeight;
  element.style.scrollMarginTop = `${fillsWindow ? panelHeight : 0}px`;
  element.scrollIntoView({
    block: fillsWindow ? "start" : "center",
    inline: "nearest",
    behavior: "instant",
  });
  element.style.scrollMarginTop = "";
}

function useMeasuredSize(element: RefObject<HTMLElement | null>): Size {
  const [size, setSize] = useState(UNMEASURED);
  useLayoutEffect(() => {
    const measured = element.current!;
    const measure = () => {
      const { offsetWidth: width, offsetHeight: height } = measured;
      setSize((old) => (old.width === width && old.height === height ? old : { width, height }));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(measured);
    return () => observer.disconnect();
  }, [element]);
  return size;
}
