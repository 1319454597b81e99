/*
 * Turns the bootstrap state, the live source, the source listing and the core's report into plain
 * blocks of labelled figures, with no rendering and no state of its own. One entry function fixes
 * the order of the blocks and hands the same input to a small builder for each. Builders pass
 * absent values on as undefined and leave the wording of the gap to the renderer. Tones and
 * warnings are decided here, and the helpers that pick the identity and the selected source are
 * shared, so that a block's note, rows and warning rest on the same choice.
 */
import type { CaptureSource, CaptureSourceList, PermissionKind } from "#contract/capture.ts";
import type { DesktopBootstrap, DesktopDiagnostics } from "#contract/desktopApi.ts";
import { plainNumber } from "#model/tradeFigures.ts";
import { isCaptureActive } from "../../store/index.ts";
import { clockTime, relativeAge } from "../sources/livePreviewModel.ts";

/** The diagnostics panel's figures, block by block. */

export interface Fact {
  /**
   * Serves as the React key of its row, so it must be unique within one list of facts.
   */
  label: string;
  /**
   * Only undefined and the empty string count as absent; 0 and false are real readings and are
   * shown.
   */
  value: string | number | boolean | undefined;
  /** What stands in the place of an absent or empty value. */
  missing?: string;
  /**
   * Becomes the suffix of a CSS class in the panel. Without it the row is left uncoloured, which
   * means that no judgement is made.
   */
  tone?: "good" | "warn" | "bad";
  /** Set for a path or an id, which is shown in a fixed-width font. */
  code?: true;
}

export interface FactBlock {
  /**
   * Doubles as the React key, so sibling blocks and sibling parts need different titles.
   */
  title: string;
  /**
   * Stands above the facts and does not replace them; a block can have both.
   */
  note?: string;
  facts?: Fact[];
  /** Shown when it has a body. */
  warning?: { title: string; body: string | undefined };
  /**
   * Undefined draws nothing, while an empty array draws a sentence saying that no lines came back.
   */
  log?: string[];
  /** Further blocks on the same card, under smaller headings. */
  parts?: FactBlock[];
}

export interface DiagnosticInput {
  boot: DesktopBootstrap;
  /**
   * When undefined, the source block falls back to the selection saved in the settings and
   * explains the rows that only a live entry can fill.
   */
  live: CaptureSource | undefined;
  listing: CaptureSourceList | undefined;
  /** The core's own report, read once when the panel opens. */
  report?: DesktopDiagnostics;
  /**
   * Passed in rather than read from the clock, so the same input gives the same ages. It must be
   * on the same scale as the timestamps in the capture state.
   */
  now: number;
}

/**
 * Every block is present on every call, in this order; absent data changes a block's content and
 * not its place. The warning objects are built even when there is nothing to warn of, because an
 * undefined body is what keeps them off the screen.
 */
export const diagnosticFacts = (input: DiagnosticInput): FactBlock[] => [
  {
    title: "Permissions & the identity they describe",
    facts: permissionFacts(input),
    warning: { title: "Screen Recording authority", body: authorityWarning(input) },
  },
  {
    title: "Capture helper identity",
    note: identityOf(input) ? undefined : "The helper has not reported its process identity yet.",
    facts: identityFacts(input),
    warning: { title: "Helper launch mode", body: launchWarning(input) },
  },
  { title: "Native engine", facts: engineFacts(input), log: input.boot.nativeEngine.recentLog },
  {
    title: "Selected source",
    note: selectedSource(input) ? undefined : "No capture source has been selected.",
    facts: sourceFacts(input),
    warning: { title: "Source discovery warning", body: input.listing?.warning },
  },
  { title: "Capture health", facts: captureFacts(input) },
  { title: "Rolling buffer", facts: bufferFacts(input) },
  { title: "Clip library vs the Clips folder", note: libraryNote(input.report?.library) },
  input.report?.cloudSync
    ? { title: "Cloud sync", facts: cloudSyncFacts(input.report.cloudSync) }
    : {
        title: "Cloud sync",
        note: "The account service did not start on this launch, so there is no upload queue to report.",
      },
  {
    title: "Chart watcher & inference",
    facts: watcherFacts(input),
    parts: [
      { title: "Inferred position", facts: positionFacts(input) },
      { title: "Debounce counters", facts: debounceFacts(input) },
    ],
  },
];

const NOT_IN_LISTING = "not in the current live listing — refresh the source list";
/**
 * Undefined passes through, so callers can put a dash in its place or leave the gap to the
 * renderer. Zero is kept: 0 with two decimals gives "0.00".
 */
const fixed = (value: number | undefined, decimals: number) => value?.toFixed(decimals);
/**
 * Tests for undefined rather than falsiness, so 0 with "ms" still reads "0ms".
 */
const withUnit = (value: number | undefined, unit: string) =>
  value === undefined ? undefined : `${value}${unit}`;
/**
 * For counters whose ideal is zero: 0 and an unreported count stay unmarked, 1 and above get
 * "warn".
 */
const warnAbove0 = (value: number | undefined) => (value !== undefined && value > 0 ? "warn" : undefined);
const age = (at: number | undefined, now: number) => (at === undefined ? undefined : relativeAge(at, now));

const libraryNote = (library: DesktopDiagnostics["library"]): string =>
  library
    ? `Library folders: ${library.folders} · not library clips: ${library.orphanFolders} · removed on last check: ${library.removed}`
    : "The library has not been checked against the Clips folder in this run.";

function cloudSyncFacts({
  journalPath,
  summary,
  lastError,
}: NonNullable<DesktopDiagnostics["cloudSync"]>): Fact[] {
  // Only failed uploads colour the row; paused and blocked ones are counted in the same text but
  // do not mark it.
  const { queued, uploading, synced, paused, blocked, error, total } = summary;
  return [
    { label: "Queue file", value: journalPath, code: true },
    { label: "Clips queued", value: `${queued} queued · ${uploading} uploading · ${synced} synced` },
    {
      label: "Waiting or stuck",
      value: `${paused} paused · ${blocked} blocked · ${error} failed`,
      tone: error > 0 ? "warn" : undefined,
    },
    { label: "Clips tracked", value: total },
    { label: "Last error", value: lastError, tone: lastError ? "warn" : undefined },
  ];
}

/**
 * Screen Recording is the one permission whose lack is marked "bad", since capture depends on it.
 * The others stay uncoloured when not granted.
 */
function permissionFacts({ boot: { permissions } }: DiagnosticInput): Fact[] {
  const { notApplicable = [], screenAuthority, screenDetail } = permissions;
  const access = (label: string, kind: PermissionKind): Fact => {
    const state = permissions[kind];
    // Must come before the state is judged: a platform without this permission may still report a
    // state such as "unknown", which for the screen would otherwise turn the row "bad". The cast
    // widens the list's element type so that any kind can be looked up.
    if ((notApplicable as string[]).includes(kind)) return { label, value: "Not applicable" };
    if (state === "granted") return { label, value: state, tone: "good" };
    return { label, value: state, tone: kind === "screen" ? "bad" : undefined };
  };
  // Anything but "helper" gets "warn", an absent authority included, because the state may then
  // describe another process.
  const authorityTone = screenAuthority === "helper" ? "good" : "warn";
  return [
    access("Screen Recording", "screen"),
    access("Accessibility", "accessibility"),
    access("Microphone", "microphone"),
    access("Camera", "camera"),
    {
      label: "screenAuthority",
      value: screenAuthority,
      tone: notApplicable.includes("screen") ? undefined : authorityTone,
    },
    { label: "screenDetail", value: screenDetail },
  ];
}

/**
 * The engine's own identity wins, and the one that came with the source listing only fills in for
 * it. The block's note, its rows and the launch warning all go through here, so they cannot
 * describe two different processes.
 */
const identityOf = ({ boot, listing }: DiagnosticInput) =>
  boot.nativeEngine.identity ?? listing?.helperIdentity;

function identityFacts(input: DiagnosticInput): Fact[] {
  const identity = identityOf(input);
  // An empty list leaves the block with its note alone, instead of a column of rows that are all
  // missing.
  if (!identity) return [];
  // The two helper permission rows at the end are left out entirely where the platform has no such
  // permission, unlike the permissions block, which keeps the row and says "Not applicable".
  const { notApplicable = [] } = input.boot.permissions;
  return [
    { label: "Bundle id", value: identity.bundleId },
    { label: "Bundle path", value: identity.bundlePath, code: true },
    { label: "Executable", value: identity.executablePath, code: true },
    { label: "Process id", value: identity.processId },
    { label: "Helper version", value: identity.version },
    {
      label: "Launch mode",
      value: identity.launchMode,
      tone: launchWarning(input) ? "warn" : "good",
    },
    { label: "Responsible process", value: identity.responsibleName },
    { label: "Responsible bundle id", value: identity.responsibleBundleId },
    { label: "Responsible pid", value: identity.responsibleProcessId },
    ...(notApplicable.includes("screen")
      ? []
      : [
          {
            label: "Helper screen permission",
            value: identity.screenPermission,
            tone: identity.screenPermission ? ("good" as const) : ("bad" as const),
          },
        ]),
    ...(notApplicable.includes("accessibility")
      ? []
      : [{ label: "Helper accessibility permission", value: identity.accessibilityPermission }]),
  ];
}

/**
 * Any health other than "ready" is marked "bad", passing states included. The video encoder is the
 * one row taken from the capture state and not from the engine.
 */
function engineFacts({ boot: { nativeEngine: engine, capture } }: DiagnosticInput): Fact[] {
  return [
    { label: "Health", value: engine.health, tone: engine.health === "ready" ? "good" : "bad" },
    { label: "Version", value: engine.version },
    { label: "Protocol version", value: engine.protocolVersion },
    { label: "Video encoder", value: capture.encoder },
    { label: "Binary path", value: engine.binaryPath, code: true },
    { label: "Restarts", value: engine.restartCount },
    { label: "Message", value: engine.message, tone: engine.message ? "warn" : undefined },
    {
      label: "Last exit reason",
      value: engine.lastExitReason,
      tone: engine.lastExitReason ? "bad" : undefined,
    },
  ];
}

/**
 * The live entry is preferred because it is current. The saved selection still names the source
 * when it has dropped out of the listing.
 */
const selectedSource = ({ boot, live }: DiagnosticInput) => live ?? boot.settings.selectedSource;

function sourceFacts(input: DiagnosticInput): Fact[] {
  const { live, listing } = input;
  const selected = selectedSource(input);
  // Describes the listing as a whole and not the selected source, so it is shown even when nothing
  // is selected.
  const discovery: Fact = {
    label: "Listing discovery",
    value: listing?.discovery,
    tone: listing?.discovery === "coregraphics-fallback" ? "warn" : undefined,
  };
  if (!selected) return [discovery];
  // With a live entry this stays undefined, and an absent field reads as the renderer's default,
  // "not reported". Without one, the text tells the user to refresh the list.
  const missing = live ? undefined : NOT_IN_LISTING;
  // Position, display and capturability come from the live entry alone. The saved selection is
  // never used for them, so stale geometry is not shown as current.
  const bounds = live?.bounds;
  const whole = Math.round;
  return [
    { label: "Source id", value: selected.id, code: true },
    { label: "Window / display id", value: selected.nativeWindowId },
    { label: "App", value: selected.appName },
    { label: "Title", value: selected.name },
    { label: "Bundle id", value: selected.bundleId, code: true },
    {
      label: "Bounds",
      value:
        bounds &&
        `${whole(bounds.width)}×${whole(bounds.height)} at (${whole(bounds.x)}, ${whole(bounds.y)})`,
      missing: NOT_IN_LISTING,
    },
    { label: "Display id", value: live?.displayId, missing },
    {
      label: "Capturable",
      value: live?.isCapturable,
      missing,
      tone: live?.isCapturable === false ? "bad" : undefined,
    },
    { label: "Discovery", value: live?.discovery, missing },
    discovery,
  ];
}

function captureFacts({ boot: { capture }, now }: DiagnosticInput): Fact[] {
  const { phase, fps, measuredFps, lastFrameAt, stalled } = capture;
  // Both rates must be known. The comparison is strict: at a requested 60 the limit is 36, so 35.9
  // is slow and 36 is not. A measured 0 is slow as well, which marks a stream that delivers
  // nothing.
  const slow = measuredFps !== undefined && fps !== undefined && measuredFps < fps * 0.6;
  return [
    { label: "Phase", value: phase, tone: phase === "error" || phase === "stalled" ? "bad" : undefined },
    {
      label: "FPS (measured / requested)",
      value: `${fixed(measuredFps, 2) ?? "—"} / ${fps ?? "—"}`,
      tone: slow ? "warn" : undefined,
    },
    { label: "Frames captured", value: capture.framesCaptured },
    { label: "Frames dropped", value: capture.framesDropped, tone: warnAbove0(capture.framesDropped) },
    {
      label: "Last frame",
      value: lastFrameAt && `${relativeAge(lastFrameAt, now)} (${clockTime(lastFrameAt)})`,
    },
    { label: "Stalled", value: stalled, tone: stalled ? "bad" : undefined },
    { label: "Stream restarts", value: capture.restartCount, tone: warnAbove0(capture.restartCount) },
    { label: "Capture message", value: capture.message },
  ];
}

function bufferFacts({ boot }: DiagnosticInput): Fact[] {
  const { segmentCount, retainedSeconds, bufferSeconds, segmentSeconds, outputDirectory } = boot.capture;
  // A buffer of 180 seconds has its limit at 90, so 50 retained is too little and 90 is enough.
  // The activity check keeps a stopped or failed capture from being marked for a buffer that
  // nothing is filling.
  const filling = isCaptureActive(boot) && retainedSeconds < bufferSeconds / 2;
  return [
    { label: "Segments on disk", value: segmentCount },
    {
      label: "Retained",
      value: `${retainedSeconds.toFixed(1)}s of ${bufferSeconds}s configured`,
      // In the other record mode, "on-trade", the buffer is meant to be empty between trades.
      tone: filling && boot.settings.recordMode === "rolling" ? "warn" : undefined,
    },
    { label: "Segment length", value: withUnit(segmentSeconds, "s") },
    { label: "Output directory", value: outputDirectory, code: true },
  ];
}

/**
 * In the joined scan counts each half gets its own dash, so one missing number does not hide the
 * other: 12 scans with no positive count read "12 / —". Only OCR errors carry a tone.
 */
function watcherFacts({ boot: { capture }, now }: DiagnosticInput): Fact[] {
  const { chartWatcher: watcher } = capture;
  return [
    { label: "Watcher phase", value: watcher.phase },
    { label: "Watcher message", value: watcher.message },
    { label: "Scan interval", value: withUnit(watcher.scanIntervalMilliseconds, "ms") },
    {
      label: "Scans / positive",
      value: `${watcher.scansCompleted ?? "—"} / ${watcher.positiveScans ?? "—"}`,
    },
    { label: "OCR errors", value: watcher.ocrErrors, tone: warnAbove0(watcher.ocrErrors) },
    { label: "Last scan", value: age(watcher.lastScanAt, now) },
    { label: "Last match", value: age(watcher.lastMatchAt, now) },
    { label: "Last scan duration", value: withUnit(watcher.lastScanDurationMilliseconds, "ms") },
    { label: "Recognised text rows", value: watcher.lastObservation?.recognizedTextCount },
  ];
}

function positionFacts({ boot: { capture } }: DiagnosticInput): Fact[] {
  const { chartWatcher: watcher } = capture;
  const read = watcher.lastObservation;
  // The watcher's settled position comes first and the latest reading only stands in for it. With
  // ?? a position of 0 is kept and shown as flat, where || would have passed on to the reading.
  const position = watcher.currentPosition ?? read?.position;
  // The quantity loses its sign because the direction row carries it: -3 gives "short" and 3.
  // Trimming removes the space left behind when the profit figure has no currency.
  return [
    { label: "Direction", value: directionOf(position) },
    { label: "Quantity", value: position === undefined ? undefined : plainNumber(Math.abs(position)) },
    {
      label: "P&L",
      value: read?.pnl === undefined ? undefined : `${read.pnl} ${read.currency ?? ""}`.trim(),
    },
    { label: "Confidence", value: fixed(read?.confidence, 3) },
    { label: "Position open", value: watcher.positionOpen },
  ];
}

function directionOf(position: number | undefined): string | undefined {
  // NaN must be caught here: it is neither equal to 0 nor above it, so it would come out as
  // "short" below.
  if (position === undefined || !Number.isFinite(position)) return;
  if (position === 0) return "flat";
  return position > 0 ? "long" : "short";
}

function debounceFacts({ boot: { capture } }: DiagnosticInput): Fact[] {
  // The names serve both as keys into the watcher and as the labels shown. "as const" keeps them
  // literal, so renaming a watcher field becomes a type error here.
  const counters = [
    "consecutivePresent",
    "consecutiveAbsent",
    "openConfirmations",
    "changeConfirmations",
    "closeConfirmations",
  ] as const;
  return counters.map((label) => ({ label, value: capture.chartWatcher[label] }));
}

/** A warning that the Screen Recording state shown may not be the capture helper's, which is the one that counts. */
function authorityWarning({ boot: { permissions } }: DiagnosticInput): string | undefined {
  // Other platforms get no warning, whatever the authority says. On macOS a missing or unfamiliar
  // authority falls through to the second text, which claims only that the process is unknown.
  if (permissions.platform !== "darwin" || permissions.screenAuthority === "helper") return;
  return permissions.screenAuthority === "desktop-shell"
    ? "The Screen Recording state above was read from the application, NOT from the capture helper. The helper performs the capture, so its own grant is the one that decides whether frames arrive."
    : "The process that this Screen Recording state describes is unknown, so it may not be the identity that actually calls ScreenCaptureKit.";
}

/**
 * Supplies the warning's text and also decides the tone of the "Launch mode" row, so the two
 * agree. Off macOS it returns nothing, and that row is then "good" for any mode.
 */
function launchWarning(input: DiagnosticInput): string | undefined {
  const identity = identityOf(input);
  // Without an identity there is no launch mode to judge, and the block's note already says that
  // none was reported.
  if (input.boot.permissions.platform !== "darwin" || !identity || identity.launchMode === "launch-services")
    return;
  // The leading space belongs to the optional part, so the sentence closes up properly when no
  // name is known.
  const responsible = identity.responsibleName ? ` (${identity.responsibleName})` : "";
  return `The helper was started with launchMode "${identity.launchMode}". macOS then attributes its TCC decisions to the launching process${responsible}, so the Screen Recording grant being read is not the helper's own.`;
}
