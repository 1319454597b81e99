/*
 * Draws the pill, its settings and its clock from the core's updates, and turns presses, slider
 * moves and drags into console lines for the core. Each update is a full picture: a field left out
 * falls back to its default instead of keeping its last value. A press changes the page's own
 * state first, redraws and then sends its intent; the next update overwrites that state. Whatever
 * may change the drawn area ends in a report to the pointer rectangles, which the levels editor
 * shares through its host.
 */
import { OVERLAY_LINES, type OverlayLevels, type OverlayPageUpdate } from "#contract/panels.ts";
import { EM_DASH } from "#model/tradeFigures.ts";
import { byId, show, tell } from "./elements.ts";
import { LevelsEditor } from "./levelsEditor.ts";
import { PointerRects } from "./pointerRects.ts";
import { followDrags } from "./pressAndDrag.ts";
import { installTourCard } from "./tourCard.ts";

/**
 * A module's own names cannot be reached from outside, so the entry point hangs on the global
 * object.
 */
declare global {
  var velmoraOverlayUpdate: (update?: Partial<OverlayPageUpdate>) => void;
}

/** The pill's page: draws what the core says, tells it every press, and keeps the clock running in between. */

const CLOCK_TICK_MS = 1000;
/** Longer than a double click takes. */
const SETTLED_IN_MS = 500;

const pill = byId("pill");
const settings = byId("settings");
const title = byId("title");
const clock = byId("clock");

/**
 * In milliseconds since the epoch, as it is compared with Date.now(); undefined while no clock is
 * shown.
 */
let clockStart: number | undefined;
let clipId: string | undefined;
let collapsed = false;
let settingsOpen = false;
/** When the pill was last folded or a popover opened or closed, all of which can move it. */
let movedAt = -Infinity;

const send = (intent: object) => tell(OVERLAY_LINES.intent, intent);
// Has to run before the first update, which calls the velmoraTutorialUpdate that this installs.
installTourCard(OVERLAY_LINES.tutorial, pill, "below");
const rects = new PointerRects([byId("tour"), pill, settings, byId("editor")]);
const editor = new LevelsEditor({
  send,
  // Sends no "close-settings"; the editor's own "open-levels" follows right after.
  opened: () => {
    settingsOpen = false;
    drawShape();
  },
  changed: () => rects.report(),
});

globalThis.velmoraOverlayUpdate = (update = {}) => {
  const { state = "watching", tone = "neutral", metrics, levels, controls } = update;
  pill.dataset.state = state;
  pill.dataset.tone = tone;
  collapsed = update.collapsed === true;
  // A folded pill has no popovers, so collapsed wins over settingsOpen here and over levelsOpen
  // below.
  settingsOpen = update.settingsOpen === true && !collapsed;
  drawShape();

  const startedAt = timeOfDay(update.tradeStartedAtMs);
  drawTitle(update, startedAt);
  show(byId("tradeStart"), startedAt !== undefined);
  setOutput("tradeStart", startedAt);

  drawFigure("quantity", metrics?.quantity);
  drawFigure("pnl", metrics?.pnl).dataset.direction = metrics?.pnlDirection ?? "flat";
  const showsLevels = update.groups?.some(({ id }) => id === "levels") === true;
  show(byId("levels"), showsLevels);
  show(byId("levelsHairline"), showsLevels);
  drawReadout("takeProfit", "Take-profit", levels);
  drawReadout("stopLoss", "Stop-loss", levels);

  clockStart = update.elapsedSinceMs;
  show(clock, clockStart !== undefined);
  drawClock();
  // Reads which items are hidden, so it has to follow the calls that show or hide them.
  markFirstItem();

  // Without controls in the update the button stays enabled.
  byId<HTMLButtonElement>("stop").disabled = controls?.canStop === false;
  byId<HTMLButtonElement>("replay").disabled = update.state !== "watching";
  drawRoll("preRoll", controls?.preRollSeconds);
  drawRoll("postRoll", controls?.postRollSeconds);
  // Shown only when the core gives neither length; with one of them, that one's slider is there
  // instead.
  show(
    byId("settingsMissing"),
    controls?.preRollSeconds === undefined && controls?.postRollSeconds === undefined,
  );

  editor.update(levels, update.levelsOpen === true && !collapsed, update.levelsNotice);
  velmoraTutorialUpdate(update.tutorial);
  rects.report();
};

function drawShape(): void {
  pill.classList.toggle("collapsed", collapsed);
  show(byId("row"), !collapsed);
  show(byId("expand"), collapsed);
  show(settings, settingsOpen);
  byId("gear").ariaExpanded = String(settingsOpen);
  rects.report();
}

function drawTitle(update: Partial<OverlayPageUpdate>, startedAt: string | undefined): void {
  const fullTitle = update.fullTitle ?? update.title ?? "Velmora";
  title.textContent = update.title ?? "Velmora";
  title.ariaLabel = fullTitle;
  // Parts that are missing drop out together with their separators, so a title alone has no
  // trailing dash or dot.
  title.title = [
    fullTitle,
    update.detail && ` ${EM_DASH} ${update.detail}`,
    startedAt && ` · started ${startedAt}`,
  ]
    .filter(Boolean)
    .join("");
  // A clip can be opened only in the "saved" state; any other update forgets the id, and a press
  // on the title then sends nothing.
  clipId = update.state === "saved" ? update.clipId : undefined;
  title.classList.toggle("actionable", clipId !== undefined);
  title.ariaDisabled = String(clipId === undefined);
}

function drawFigure(id: string, text: string | undefined): HTMLElement {
  const element = byId(id);
  element.textContent = text ?? "";
  show(element, Boolean(text));
  return element;
}

/** A middle dot stands before every shown item but the first. */
function markFirstItem(): void {
  const items = [...byId("statusGroup").querySelectorAll<HTMLElement>(".item")];
  const first = items.find((item) => !item.hidden);
  for (const item of items) item.classList.toggle("first", item === first);
}

/**
 * A value of "250" from the chart reads "Take-profit 250, read off the chart"; an empty or absent
 * one shows a dash. The press itself is handled by the levels editor, which listens on the same
 * element.
 */
function drawReadout(id: "takeProfit" | "stopLoss", name: string, levels: OverlayLevels | undefined): void {
  const readout = byId(id);
  const value = levels?.[id];
  const manual = levels?.source === "manual";
  readout.querySelector(".number")!.textContent = value || EM_DASH;
  readout.classList.toggle("present", Boolean(value));
  readout.dataset.source = manual ? "manual" : "chart";
  const origin = manual ? "priced from what you typed" : "read off the chart";
  const explained = value
    ? `${name} ${value}, ${origin}`
    : `No ${name.toLowerCase()} was legible on the chart`;
  readout.title = levels?.canEdit ? `${explained}. Press to type your own prices.` : explained;
  readout.ariaDisabled = String(!levels?.canEdit);
}

function setOutput(id: string, text: string | undefined): void {
  byId(id).querySelector("output")!.textContent = text ?? EM_DASH;
}

function drawRoll(id: "preRoll" | "postRoll", seconds: number | undefined): void {
  show(byId(id), seconds !== undefined);
  const slider = byId(id).querySelector("input")!;
  // It must not jump back while the trader moves it.
  if (seconds === undefined || slider.matches(":active")) return;
  // Setting a value from a script fires no input event, so the figure beside the slider is written
  // separately.
  slider.value = String(seconds);
  setOutput(id, `${seconds}s`);
}

const twoDigits = (value: number) => String(value).padStart(2, "0");

/**
 * Gives local time, such as "09:05:07". An absent time becomes NaN and so an invalid date, which
 * yields undefined just like a number out of a date's range.
 */
function timeOfDay(time: number | undefined): string | undefined {
  const date = new Date(time ?? Number.NaN);
  if (Number.isNaN(date.getTime())) return undefined;
  return [date.getHours(), date.getMinutes(), date.getSeconds()].map(twoDigits).join(":");
}

/**
 * 65 seconds read "01:05" and 3,725 read "1:02:05": hours appear only once there are some and are
 * not padded. A start that lies ahead of this computer's clock counts as zero.
 */
function drawClock(): void {
  if (clockStart === undefined) return;
  const seconds = Math.max(0, Math.floor((Date.now() - clockStart) / 1000));
  const rest = [Math.floor(seconds / 60) % 60, seconds % 60].map(twoDigits);
  const hours = Math.floor(seconds / 3600);
  clock.textContent = (hours > 0 ? [hours, ...rest] : rest).join(":");
}

// The report also catches elements that have moved without changing size, which a ResizeObserver
// does not notice. It sends nothing when the rectangles are the same.
setInterval(() => {
  drawClock();
  rects.report();
}, CLOCK_TICK_MS);

const onClick = (id: string, press: () => void) => byId(id).addEventListener("click", press);

/** The second press of a double click is not meant for the button that the first has brought under the pointer. */
const onSettledClick = (id: string, press: () => void) =>
  onClick(id, () => {
    if (performance.now() - movedAt > SETTLED_IN_MS) press();
  });

/**
 * The editor is hidden without a word to the core, for which the "collapse" intent has to do.
 */
function setCollapsed(next: boolean): void {
  collapsed = next;
  movedAt = performance.now();
  settingsOpen = false;
  if (collapsed) editor.hide();
  drawShape();
  send({ type: "collapse", collapsed });
}

/**
 * The intent can be replaced, so that "openApp" closes the popover but sends "open-app" in place
 * of "close-settings".
 */
function setSettingsOpen(open: boolean, intent = open ? "open-settings" : "close-settings"): void {
  settingsOpen = open;
  movedAt = performance.now();
  if (open) editor.hide();
  drawShape();
  send({ type: intent });
}

onSettledClick("stop", () => send({ type: "stop" }));
onClick("title", () => {
  if (clipId !== undefined) send({ type: "open-clip", clipId });
});
onClick("gear", () => setSettingsOpen(!settingsOpen));
onSettledClick("collapse", () => setCollapsed(true));
onSettledClick("expand", () => setCollapsed(false));
onClick("openApp", () => setSettingsOpen(false, "open-app"));
onClick("resetPosition", () => send({ type: "reset-position" }));
// Plain text after the prefix, not JSON, in the same form as the tour card's own actions.
onClick("replay", () => console.info(`${OVERLAY_LINES.tutorial}replay`));
onClick("settingsDone", () => setSettingsOpen(false));

for (const [id, type] of [
  ["preRoll", "set-pre-roll"],
  ["postRoll", "set-post-roll"],
] as const) {
  const slider = byId(id).querySelector("input")!;
  // While the slider moves only its figure follows; the core gets the value once, when the change
  // is committed.
  slider.addEventListener("input", () => setOutput(id, `${slider.value}s`));
  slider.addEventListener("change", () => send({ type, seconds: Number(slider.value) }));
}

/** The core moves the window; a window that takes no focus cannot be dragged by the system. */
const tellDrag = (phase: string, position?: { x: number; y: number }) =>
  tell(OVERLAY_LINES.drag, { phase, ...position });

followDrags(pill, {
  begins(event) {
    // A press on a control or in a popover has to stay a press, so no drag begins there.
    if ((event.target as Element).closest("button, input, a, label, .popover")) return false;
    pill.classList.add("dragging");
    // Measured from the window's corner, not the screen's.
    tellDrag("start", { x: event.clientX, y: event.clientY });
    return true;
  },
  moves: (event) => tellDrag("move", { x: event.clientX, y: event.clientY }),
  ends() {
    pill.classList.remove("dragging");
    tellDrag("end");
    rects.report();
  },
});
