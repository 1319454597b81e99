/*
 * Draws the capture diagnostics: actions at the top, then the latest frame with its OCR overlay,
 * the blocks of figures, and the table of text candidates. The panel gathers the bootstrap, the
 * source listing, the current time and a report fetched once, and passes them to diagnosticFacts
 * on each render. What comes back is drawn by a recursive block component that makes no judgements
 * beyond hiding what is absent. The actions work through the shared store, which holds their
 * progress and errors, while the candidates table reads the watcher's last observation directly.
 */
import { Camera, ClipboardCopy, RefreshCw, Stethoscope } from "lucide-react";
import { Fragment, useEffect, useState } from "react";
import type { CaptureSource, ChartObservation } from "#contract/capture.ts";
import type { DesktopBootstrap, DesktopDiagnostics } from "#contract/desktopApi.ts";
import { plainNumber } from "#model/tradeFigures.ts";
import { desktop } from "../../store/desktop.ts";
import { copyToClipboard, useStoreFields, useVelmoraStore } from "../../store/index.ts";
import { Alert, Button, Card, classes, useNow } from "../../ui/index.ts";
import { LivePreview } from "../sources/livePreview.tsx";
import { diagnosticFacts, type Fact, type FactBlock } from "./diagnosticFacts.ts";
import "./diagnostics.css";

export interface DiagnosticsPanelProps {
  boot: DesktopBootstrap;
  live: CaptureSource | undefined;
}

/** Everything the core knows about capture, laid out without interpretation. */
export function DiagnosticsPanel({ boot, live }: DiagnosticsPanelProps) {
  const now = useNow();
  const listing = useVelmoraStore((state) => state.sourceListing);
  // Reduced to a yes or no because the panel needs only that: with no frame, a note about missing
  // boxes would be pointless.
  const hasFrame = useVelmoraStore((state) => state.previewFrame !== undefined);
  // Undefined on the first render, so the blocks must be able to stand without it; they are built
  // again once the answer arrives.
  const report = useCoreReport();
  // Optional: before the first reading, both the note on boxes and the candidates table have to
  // cope with undefined.
  const observation = boot.capture.chartWatcher.lastObservation;

  return (
    <div className="diagnostics">
      <Card
        icon={<Stethoscope />}
        title="What the helper is actually reporting"
        description="Every value below is read back from the capture helper. Nothing here is inferred by the renderer."
      >
        <DiagnosticActions />
      </Card>
      <Card title="Latest captured frame & OCR boxes">
        <LivePreview showOcrOverlay />
        {hasFrame && !observation?.candidates?.length && (
          <p className="vl-muted diagnostics-note">
            No OCR candidates were reported for the latest observation, so no boxes are drawn.
          </p>
        )}
      </Card>
      <div className="diagnostics-blocks">
        {diagnosticFacts({ boot, live, listing, report, now }).map((block) => (
          <Card key={block.title} title={block.title}>
            <Block {...block} />
          </Card>
        ))}
      </div>
      <Candidates observation={observation} />
    </div>
  );
}

/**
 * Calls itself for the parts, so a part can carry everything a block can, under a smaller heading.
 * Empty facts are skipped to avoid an empty list element. The log has three outcomes: undefined
 * draws nothing, an empty array draws a sentence, and lines are joined into one preformatted text.
 */
const Block = ({ note, facts = [], warning, log, parts = [] }: FactBlock) => (
  <>
    {note && <p className="vl-muted vl-num">{note}</p>}
    {facts.length > 0 && <Facts facts={facts} />}
    {warning?.body && (
      <Alert tone="warning" urgent title={warning.title}>
        {warning.body}
      </Alert>
    )}
    {log &&
      (log.length > 0 ? (
        <pre className="diagnostics-log diagnostics-note vl-selectable">{log.join("\n")}</pre>
      ) : (
        <p className="vl-muted diagnostics-note">The helper has not returned any recent log lines.</p>
      ))}
    {parts.map((part) => (
      <Fragment key={part.title}>
        <h3 className="diagnostics-heading">{part.title}</h3>
        <Block {...part} />
      </Fragment>
    ))}
  </>
);

/** The core's own report, read once. While it is on its way, or if it fails, the panel does without it. */
function useCoreReport(): DesktopDiagnostics | undefined {
  const [report, setReport] = useState<DesktopDiagnostics>();
  useEffect(() => {
    // Belongs to this run of the effect alone. An answer that arrives after the cleanup is dropped
    // instead of being written to the state of a panel that is gone.
    let wanted = true;
    // The second handler swallows a rejection on purpose: the report stays undefined and no
    // unhandled rejection is raised. The empty dependency list means that there is no retry until
    // the panel is mounted again.
    desktop()
      .getDiagnostics()
      .then(
        (answer) => wanted && setReport(answer),
        () => {},
      );
    return () => {
      wanted = false;
    };
  }, []);
  return report;
}

/**
 * Each of the three actions has its own busy flag and its own error in the store, so one can run
 * or fail without affecting how the others look.
 */
function DiagnosticActions() {
  const store = useStoreFields(
    "diagnosticFramePath",
    "diagnosticFrameError",
    "diagnosticsCopyError",
    "helperRestartError",
    "diagnosticFrameSaving",
    "saveDiagnosticFrame",
    "diagnosticsCopying",
    "copyDiagnostics",
    "helperRestarting",
    "restartNativeHelper",
  );
  // Holds the path that was copied and not a mere flag. After copying one path and saving another
  // frame, the two differ and the button reads "Copy path" again without any reset. A failed copy
  // clears it.
  const [copiedPath, setCopiedPath] = useState<string>();
  const path = store.diagnosticFramePath;
  // Several can be shown at once, since each action's error is kept separately. The titles are
  // fixed and distinct, which lets them serve as keys.
  const problems: [title: string, problem: string | undefined][] = [
    ["Could not save a diagnostic frame", store.diagnosticFrameError],
    ["Could not copy diagnostics", store.diagnosticsCopyError],
    ["Native helper restart failed", store.helperRestartError],
  ];
  return (
    <>
      <div className="diagnostics-actions">
        <Button
          size="small"
          icon={<Camera />}
          busy={store.diagnosticFrameSaving}
          busyIcon={<RefreshCw />}
          onClick={store.saveDiagnosticFrame}
        >
          Save diagnostic frame
        </Button>
        <Button
          size="small"
          icon={<ClipboardCopy />}
          busy={store.diagnosticsCopying}
          busyIcon={<RefreshCw />}
          onClick={store.copyDiagnostics}
        >
          Copy diagnostics
        </Button>
        <Button
          size="small"
          icon={<RefreshCw />}
          busy={store.helperRestarting}
          busyIcon={<RefreshCw />}
          onClick={store.restartNativeHelper}
        >
          Restart native helper
        </Button>
      </div>
      {path && (
        <Alert tone="success" title="Frame written to disk">
          <code className="vl-selectable">{path}</code>{" "}
          <button
            type="button"
            className="diagnostics-link"
            onClick={() =>
              copyToClipboard(path).then(
                () => setCopiedPath(path),
                () => setCopiedPath(undefined),
              )
            }
          >
            {copiedPath === path ? "Path copied" : "Copy path"}
          </button>
        </Alert>
      )}
      {problems.map(
        ([title, problem]) =>
          problem && (
            <Alert key={title} tone="error" title={title}>
              {problem}
            </Alert>
          ),
      )}
    </>
  );
}

/**
 * The absence test names undefined and "" explicitly, because a falsiness test would also hide 0
 * and false. Booleans are turned into "yes" or "no", as React draws nothing for a bare true or
 * false. The default for "missing" applies whenever a fact leaves it undefined.
 */
const Facts = ({ facts }: { facts: Fact[] }) => (
  <dl className="diagnostics-facts vl-num">
    {facts.map(({ label, value, missing = "not reported", tone, code }) => (
      <div key={label}>
        <dt>{label}</dt>
        <dd className={tone && `diagnostics--${tone}`}>
          {value === undefined || value === "" ? (
            <em className="vl-muted">{missing}</em>
          ) : (
            <span className={classes("vl-selectable", code && "diagnostics-code")}>
              {typeof value === "boolean" ? (value ? "yes" : "no") : value}
            </span>
          )}
        </dd>
      </div>
    ))}
  </dl>
);

/** What the latest scan read, and why each reading was taken or left. */
function Candidates({ observation }: { observation: ChartObservation | undefined }) {
  // No observation and an observation without candidates are treated alike: the title counts 0 and
  // 0, and a sentence replaces the table.
  const candidates = observation?.candidates ?? [];
  // A non-empty rejection reason is the only sign of rejection, and the row colour and verdict
  // below use the same test. Five candidates with two reasons give "3 accepted · 2 rejected".
  const rejected = candidates.filter((candidate) => candidate.rejectionReason).length;
  // Three decimals suit normalised coordinates, which lie between 0 and 1: 0.25 and 0.5 become
  // "0.250, 0.500".
  const figures = (values: number[]) => values.map((value) => value.toFixed(3)).join(", ");
  // Rows are keyed by position together with text, because the same text can be read at two places
  // in one frame.
  return (
    <Card title={`OCR candidates (${candidates.length - rejected} accepted · ${rejected} rejected)`}>
      {candidates.length > 0 ? (
        <table className="diagnostics-table vl-num">
          <thead>
            <tr>
              {["Text", "Conf.", "Role", "Qty hint", "Box (x, y, w, h)", "Verdict"].map((column) => (
                <th key={column}>{column}</th>
              ))}
            </tr>
          </thead>
          <tbody>
            {candidates.map((candidate) => (
              <tr
                key={`${candidate.x} ${candidate.y} ${candidate.text}`}
                className={candidate.rejectionReason ? "diagnostics--bad" : "diagnostics--good"}
              >
                <td>
                  <code>{candidate.text}</code>
                </td>
                <td>{candidate.confidence.toFixed(2)}</td>
                <td>{candidate.visualRole ?? "—"}</td>
                <td>{candidate.quantityHint === undefined ? "—" : plainNumber(candidate.quantityHint)}</td>
                <td>
                  <code>{figures([candidate.x, candidate.y, candidate.width, candidate.height])}</code>
                </td>
                <td>{candidate.rejectionReason ? `rejected — ${candidate.rejectionReason}` : "selected"}</td>
              </tr>
            ))}
          </tbody>
        </table>
      ) : (
        <p className="vl-muted">The watcher has not reported any OCR candidates yet.</p>
      )}
      <p className="vl-muted diagnostics-note">
        Boxes are normalised with a bottom-left origin as Vision reports them; the overlay above flips the y
        axis for CSS.
      </p>
      <Lines
        List="ol"
        title="Selection log"
        lines={observation?.selectionLog}
        none="No selection log was reported for the latest observation."
      />
      <Lines
        List="ul"
        title="Evidence"
        lines={observation?.evidence}
        none="No evidence lines were reported."
      />
    </Card>
  );
}

interface LinesProps {
  /**
   * Capitalised because JSX takes a lower-case tag for a literal element name; only a capitalised
   * one is looked up as a variable. "ol" suits lines whose order matters, "ul" those where it does
   * not.
   */
  List: "ol" | "ul";
  title: string;
  lines: string[] | undefined;
  /**
   * Shown both when the lines are undefined and when the list is empty.
   */
  none: string;
}

/**
 * Keys are list indexes because the text may repeat. That works here since the items are plain
 * text with no state of their own to mix up.
 */
function Lines({ List, title, lines, none }: LinesProps) {
  return (
    <>
      <h3 className="diagnostics-heading">{title}</h3>
      {lines?.length ? (
        <List className="diagnostics-lines vl-selectable">
          {lines.map((line, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a scan can say the same twice
            <li key={index}>{line}</li>
          ))}
        </List>
      ) : (
        <p className="vl-muted">{none}</p>
      )}
    </>
  );
}
