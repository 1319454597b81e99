/*
 * Holds the texts of the guided tours as plain data and works out, from each step's id, the
 * selector of the element that it explains. Steps are matched through a data-tour attribute equal
 * to their id, except those for Settings, which point at a tab button by its element id.
 * readScreen in useScreen.ts takes one tour, looks up its targets in the document and drops the
 * steps that have no visible element. A step here is therefore a candidate: an id that matches
 * nothing on the page raises no error, its step is just left out.
 */
import type { TutorialId } from "#model/guides.ts";

/**
 * The panel goes above or below its target, and there is no value for the left or right side. A
 * step's choice is a preference, so code that places the panel must be ready to use the other
 * side.
 */
export type TutorialPlacement = "top" | "bottom";

/**
 * Not exported, because steps are made in this file by step and settingsTab, which keep id and
 * target in agreement. Other files reach the shape through Tutorial.
 */
interface TutorialStep {
  /** Unique across all tours: it is what progress records. */
  id: string;
  /** The selector of the element that the step explains. */
  target: string;
  title: string;
  body: string;
  /** Which side of the target the panel prefers; above when absent. */
  placement?: TutorialPlacement;
}

/**
 * One tour. TUTORIALS is a Record over TutorialId, so adding an id to that type fails to compile
 * until a tour exists for it, and a lookup by a TutorialId needs no check for undefined.
 */
export interface Tutorial {
  title: string;
  /**
   * The order counts. readScreen reports a step by its zero-based position in this array, so
   * inserting a step at the front turns the old index 0 into 1, while the ids stay as they were.
   * Anything that must outlast a change of the texts or their order has to hold on to the id, not
   * the position.
   */
  steps: TutorialStep[];
}

/**
 * Builds a step whose element carries the same id in its markup: "capture-region" gives the target
 * [data-tour="capture-region"], so the element needs data-tour="capture-region". Renaming an id
 * means renaming the attribute too. The id goes into the quoted selector unescaped, so keep to
 * letters, digits and hyphens; a double quote would end the string early, and querySelectorAll
 * throws on a selector it cannot parse.
 */
function step(id: string, title: string, body: string, placement?: TutorialPlacement): TutorialStep {
  // Spreading undefined adds nothing, so without a placement the property is absent instead of
  // being present with the value undefined. That keeps the object valid for the optional field
  // even where the compiler tells these two cases apart.
  return { id, target: `[data-tour="${id}"]`, title, body, ...(placement && { placement }) };
}

/** A step that explains a tab of the Settings page; the tab strip names its buttons. */
function settingsTab(id: string, title: string, body: string): TutorialStep {
  // The target must follow the spread, since the later property wins and replaces the data-tour
  // selector from step. "settings-recording" becomes #settings-tab-recording, while the id keeps
  // its prefix and so stays distinct from the ids of other tours. An id without the prefix passes
  // through replace unchanged and would be looked up whole after #settings-tab-.
  return { ...step(id, title, body), target: `#settings-tab-${id.replace("settings-", "")}` };
}

/** The guided tour of every screen. */
export const TUTORIALS: Record<TutorialId, Tutorial> = {
  home: {
    title: "Overview",
    steps: [
      step(
        "overview-start",
        "Start your first session",
        "Choose Start session, select your trading window, then frame the capture region. Velmora watches for trades while the session runs.",
      ),
      step(
        "overview-recent",
        "Your latest clips",
        "Completed trades appear here. Open a clip to review the recording, edit it, and choose an export.",
      ),
      step(
        "overview-journal",
        "A journal built from your clips",
        "The figures and charts come from your recorded trade results. Point at a chart for details, or choose a calendar day to list its trades. Missing P&L stays unknown.",
      ),
    ],
  },
  library: {
    title: "Clip library",
    steps: [
      step(
        "library-controls",
        "Find a trade",
        "Use the library controls to search and filter your clips, then choose the view that works for you.",
      ),
      step(
        "library-clips",
        "Review, edit, and share",
        "Open a clip to work on its timeline. Its status says whether the recording is ready, exported or synced. Local clips stay on this device unless you upload them.",
      ),
    ],
  },
  capture: {
    title: "Capture setup",
    steps: [
      step(
        "capture-source",
        "Choose the right window",
        "Select the live trading window you want to record. In Auto mode, keep TradingView’s position and live P&L labels visible.",
      ),
      step(
        "capture-region",
        "Frame the recording",
        "Choose a region around your chart. Drag the selection to move it, resize it by its edges, or pick the desktop, mobile or square preset.",
      ),
      step(
        "capture-camera",
        "Check your camera and permissions",
        "Decide before the session whether to include your camera. The privacy section below shows the access Velmora needs. Recording mode and timing are under Settings, Recording.",
      ),
    ],
  },
  profile: {
    title: "Profile",
    steps: [
      step(
        "profile-edit",
        "Make your page yours",
        "Edit your photo, display name, bio, and links. Your username determines your public Velmora address.",
      ),
      step(
        "profile-posted",
        "Your public clips",
        "Posted clips appear here with their views. Each clip’s menu lets you open its public page or remove the post.",
      ),
      step(
        "profile-ready",
        "Publish when you’re ready",
        "Synced clips that have not been posted appear here. Posting makes a clip public; syncing by itself does not.",
      ),
    ],
  },
  templates: {
    title: "Layouts",
    steps: [
      step(
        "layouts-create",
        "One layout, your own style",
        "Choose New layout for Desktop, Mobile, or Square, then place your chart, camera, and observed trade details.",
      ),
      step(
        "layouts-library",
        "Save and reuse",
        "Your saved layouts live here. Preview them with a clip, edit a layout, and apply it from the editor’s Layouts button.",
      ),
      step(
        "layouts-strategies",
        "Choose an editing approach",
        "Editing strategies shape the video and frame the chart by themselves. Layouts control how the finished frame looks.",
      ),
    ],
  },
  settings: {
    title: "Settings",
    steps: [
      settingsTab(
        "settings-recording",
        "Set recording defaults",
        "The Recording tab controls when to record, how much footage to keep before and after trades, and capture preferences.",
      ),
      settingsTab(
        "settings-automation",
        "Choose what happens automatically",
        "The Automation tab controls what Velmora does for you and how its floating overlay behaves. Review these preferences before starting a session.",
      ),
      settingsTab(
        "settings-account",
        "Your Velmora account",
        "The Account tab holds cloud sync and your account preferences. You can replay a page’s guide with the Tutorial button.",
      ),
    ],
  },
  editor: {
    title: "Clip editor",
    steps: [
      step(
        "editor-preview",
        "Preview the finished clip",
        "Play your clip here as you refine the edit. Changes to the edit leave the source recording available.",
      ),
      step(
        "editor-timeline",
        "Shape the story",
        "Scrub the timeline, trim the range, and adjust the segments that appear in your clip.",
      ),
      step(
        "editor-information",
        "The facts of the trade",
        "Open Information for the detected trade details, timestamps, and time in the trade.",
      ),
      step(
        "editor-layouts",
        "Apply your saved layout",
        "Choose a saved layout here to frame your chart, your camera and the trade readouts.",
      ),
      step(
        "editor-export",
        "Export when it’s ready",
        "Choose the quality and destination for your finished clip. You can also sync and post it using the controls above.",
      ),
    ],
  },
  "source-picker": {
    title: "Start a session",
    steps: [
      step(
        "source-window",
        "Select a window or display",
        "Windows captures only your trading application, Displays a whole screen. Select a source to preview what will be recorded.",
      ),
      step(
        "source-camera",
        "Include your camera",
        "Turn the camera on if you want it available in the finished clip. This choice is saved before capture starts.",
      ),
      step(
        "source-start",
        "Next, choose the region",
        "This opens the region selector. Drag to frame your chart, use a size preset if you like, then confirm to start the session.",
        "top",
      ),
    ],
  },
  "layout-editor": {
    title: "Layout designer",
    steps: [
      step(
        "layout-editor-elements",
        "Choose what goes in the frame",
        "Add the chart, camera, text, or observed trade details. Select an element to adjust its appearance in the inspector.",
      ),
      step(
        "layout-editor-preview",
        "Arrange your layout",
        "Drag and resize elements on the canvas. The selected preview clip helps you see how the finished frame will look.",
      ),
      step(
        "layout-editor-save",
        "Save it for your next clip",
        "Name and save your layout when it is ready, then apply it from a clip editor’s Layouts button. Editing a layout does not change the source recording.",
      ),
    ],
  },
  developer: {
    title: "Developer",
    steps: [
      step(
        "developer-tabs",
        "Eleven views of the platform",
        "Each tab answers one question about the running service: sign-ups, payments, posts, storage, events, where users came from, and failures.",
      ),
      step(
        "developer-filters",
        "Filter, then read the chart",
        "Every tab filters over the same window and granularity. The summary and the chart describe the filtered set, not the whole platform.",
      ),
    ],
  },
  "cloud-rendering": {
    title: "Cloud rendering",
    steps: [
      step(
        "cloud-rendering-mode",
        "Choose where your exports run",
        "Enable cloud rendering to upload original segments after a trade. Finished videos download locally; cloud sync also keeps them in your cloud library.",
      ),
    ],
  },
};
