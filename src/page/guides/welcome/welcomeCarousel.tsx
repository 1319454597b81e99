/*
 * Shows the welcome slides one at a time, each with its texts and an illustration, and reports
 * when the user finishes the last one. Buttons, tabs and keys all lead through goTo, which limits
 * the move and sets the index from which the whole view follows. Slides change only on such input;
 * pausing affects the pictures through a class name and not the order. Finishing waits for
 * onComplete before it sets the local flag, and a failure leaves the user on the last slide with a
 * message and a working button.
 */
import { ArrowLeft, ArrowRight, Check, Pause, Play } from "lucide-react";
import { type ComponentType, type KeyboardEvent, useEffect, useRef, useState } from "react";
import { Button, classes } from "../../ui/index.ts";
import { markWelcomeComplete } from "./completion.ts";
import { CaptureDemo } from "./demos/captureDemo.tsx";
import { DetectionDemo } from "./demos/detectionDemo.tsx";
import { EditorDemo } from "./demos/editorDemo.tsx";
import { JournalDemo } from "./demos/journalDemo.tsx";
import { SharingDemo } from "./demos/sharingDemo.tsx";
import { WELCOME_SLIDES, type WelcomeSlide, welcomeStep } from "./slides.ts";
import "./welcomeCarousel.css";

/**
 * Typed by the slide ids, so a slide without a picture is a compile error.
 */
const DEMOS: Record<WelcomeSlide["id"], ComponentType> = {
  capture: CaptureDemo,
  detection: DetectionDemo,
  editor: EditorDemo,
  journal: JournalDemo,
  sharing: SharingDemo,
};
const LAST = WELCOME_SLIDES.length - 1;
const twoDigits = (number: number) => String(number).padStart(2, "0");
/**
 * Shared by the tab buttons, the panel's aria-labelledby and the keyboard handler, which must
 * agree on it.
 */
const tabId = (slide: number) => `welcome-tab-${slide}`;

/** Presents the main features once for an installation. `onComplete` stores that, and fails when it could not. */
export function WelcomeCarousel({ onComplete }: { onComplete: () => Promise<void> }) {
  const [index, setIndex] = useState(0);
  const [paused, setPaused] = useState(false);
  const [saving, setSaving] = useState(false);
  const [failed, setFailed] = useState(false);
  // A ref changes at once, while saving disables the button only after the next render; a second
  // click in between is stopped by this.
  const finishing = useRef(false);
  const carousel = useRef<HTMLElement>(null);
  // Never undefined: the index starts at 0 and is only set from welcomeStep, which keeps it within
  // the list.
  const slide = WELCOME_SLIDES[index]!;
  const Demo = DEMOS[slide.id];

  // Runs once after mounting so that screen readers and the keyboard start at the heading, which
  // is focusable through its tabIndex of -1. Later moves leave the focus on the control that was
  // used.
  useEffect(() => carousel.current?.querySelector("h1")?.focus(), []);

  const goTo = (requested: number) => {
    const next = welcomeStep(index, requested, WELCOME_SLIDES.length);
    setIndex(next);
    // In a low window the buttons lie below the slide, so the next one would be shown from its lower end.
    carousel.current?.scrollTo({ top: 0 });
    // Returned because index keeps its old value until the next render, and onKeyDown needs the
    // new one now.
    return next;
  };

  const onKeyDown = (event: KeyboardEvent) => {
    // Leaves combinations such as Alt and Left, which browsers use to go back, to their usual
    // meaning.
    if (event.altKey || event.ctrlKey || event.metaKey) return;
    const requested = { ArrowRight: index + 1, ArrowLeft: index - 1, Home: 0, End: LAST }[event.key];
    // Compares with undefined because Home gives 0, which is a valid request.
    if (requested === undefined) return;
    event.preventDefault();
    // Moves the focus to the tab of the new slide. Every tab is already in the document, and a
    // tabIndex of -1 still allows focus from code. At the last slide ArrowRight asks for 5, gets 4
    // and focuses the same tab again.
    document.getElementById(tabId(goTo(requested)))?.focus();
  };

  const finish = async () => {
    if (finishing.current) return;
    finishing.current = true;
    setSaving(true);
    setFailed(false);
    try {
      await onComplete();
      // Runs only once onComplete has succeeded, so a failed save does not leave the welcome
      // marked as done in the browser.
      markWelcomeComplete();
    } catch {
      // Only a failure opens the way for another try; after a success the ref stays true and
      // further calls return at once.
      finishing.current = false;
      setFailed(true);
    }
    // Reached on both paths, since the catch block does not throw again.
    setSaving(false);
  };

  return (
    <section
      ref={carousel}
      className={classes("welcome", paused && "welcome--paused")}
      aria-label="Welcome to Velmora"
      aria-roledescription="carousel"
      onKeyDown={onKeyDown}
    >
      <div className="vl-drag-strip" />
      <header className="welcome-header">
        <img src="./brand/velmora-mark-128.png" width={30} height={30} alt="" />
        <strong>Velmora</strong>
        <Button
          size="small"
          variant="ghost"
          className="welcome-pause"
          icon={paused ? <Play /> : <Pause />}
          aria-label={paused ? "Play feature animations" : "Pause feature animations"}
          aria-pressed={paused}
          onClick={() => setPaused(!paused)}
        >
          {paused ? "Play previews" : "Pause previews"}
        </Button>
        <span className="welcome-counter vl-num">
          {twoDigits(index + 1)} / {twoDigits(WELCOME_SLIDES.length)}
        </span>
      </header>

      <div className="welcome-body" role="tabpanel" id="welcome-panel" aria-labelledby={tabId(index)}>
        <div aria-live="polite" aria-atomic="true">
          <div className="welcome-text" key={slide.id}>
            <p className="welcome-eyebrow">{slide.eyebrow}</p>
            <h1 tabIndex={-1}>{slide.title}</h1>
            <p className="welcome-description">{slide.description}</p>
            <ul>
              {slide.details.map((detail) => (
                <li key={detail}>
                  <Check aria-hidden />
                  {detail}
                </li>
              ))}
            </ul>
          </div>
        </div>
        <div className="welcome-picture" key={slide.id} aria-hidden>
          <p className="welcome-picture-caption">FEATURE PREVIEW</p>
          <Demo />
          <p className="welcome-picture-note">Illustrative preview</p>
        </div>
      </div>

      <p className="welcome-failure" role="alert">
        {failed && "Could not save your guide progress. Please try again."}
      </p>
      <footer className="welcome-footer">
        <Button
          size="large"
          variant="ghost"
          icon={<ArrowLeft />}
          disabled={index === 0}
          onClick={() => goTo(index - 1)}
        >
          Back
        </Button>
        <div className="welcome-steps" role="tablist" aria-label="Product features">
          {WELCOME_SLIDES.map(({ id, eyebrow }, position) => (
            <button
              key={id}
              type="button"
              role="tab"
              id={tabId(position)}
              aria-controls="welcome-panel"
              aria-selected={position === index}
              aria-label={`${position + 1} of ${WELCOME_SLIDES.length}: ${eyebrow.toLowerCase()}`}
              tabIndex={position === index ? 0 : -1}
              onClick={() => goTo(position)}
            />
          ))}
        </div>
        <Button
          size="large"
          variant="primary"
          disabled={saving}
          onClick={index === LAST ? finish : () => goTo(index + 1)}
        >
          {saving ? "Saving…" : index === LAST ? "Take me to Velmora" : "Continue"}
          <ArrowRight aria-hidden />
        </Button>
      </footer>
    </section>
  );
}
