import type { JsonObject } from "#contract/helperProtocol.ts";
import type { Connection } from "#helper/connection.ts";
import { CaptureHelper, type Detector } from "#helper/helper.ts";
import { chartDetector } from "#helper/watching/chartWatcher.ts";
import type { DrawnDesktop } from "./desktop.ts";
import type { Market } from "./market.ts";
import type { ScenarioRun, ScenarioStep } from "./scenario.ts";
import { ScriptedWatcher } from "./watcher.ts";

const STEP_INTERVAL_MS = 25;
const FRESH_MS = 100;

/** The real helper over a drawn chart: it moves the market on, and does wrong what the scenario says. */
export class SimulatedHelper {
  private readonly helper: CaptureHelper;
  private steps: NodeJS.Timeout | undefined;
  private misread: number | undefined;

  constructor(
    private readonly connection: Connection,
    private readonly desktop: DrawnDesktop,
    private readonly run: ScenarioRun,
    private readonly market: Market,
  ) {
    this.helper = new CaptureHelper(
      connection,
      desktop,
      run.scenario.readings === "scripted" ? this.scriptedDetector() : chartDetector(connection),
    );
  }

  async handle(command: string, payload: JsonObject): Promise<object> {
    const refusal = this.run.scenario.refuse[command];
    if (refusal) throw new Error(refusal);
    if (command === "startCapture") this.play();
    const answer = await this.helper.handle(command, payload);
    if (command === "stopCapture") {
      clearInterval(this.steps);
      this.run.end();
    }
    return answer;
  }

  stopCapture(): Promise<void> {
    clearInterval(this.steps);
    return this.helper.stopCapture();
  }

  private play(): void {
    this.run.begin(Date.now());
    this.run.takeAddedSteps();
    this.market.skipTo(this.run.seconds(Date.now()));
    clearInterval(this.steps);
    this.steps = setInterval(() => {
      const seconds = this.run.seconds(Date.now());
      for (const step of this.market.advance(seconds)) this.goWrong(step);
      for (const step of this.run.takeAddedSteps()) {
        if (step.at > seconds) continue;
        this.market.apply(step);
        this.goWrong(step);
      }
    }, STEP_INTERVAL_MS);
  }

  private goWrong(step: ScenarioStep): void {
    if (step.do === "misread") this.misread = step.quantity;
    if (step.do === "gap") this.desktop.darkUntil = Date.now() + step.seconds * 1000;
    if (step.do === "resize-window") this.desktop.size = step;
    if (step.do === "close-window") this.desktop.isWindowOpen = false;
  }

  /** Readings that come from the market itself and cost nothing. */
  private scriptedDetector(): Detector {
    return {
      description: {
        detectorVersion: "simulated-1",
        requirements: ["A chart window with its price scale and position line in view"],
        limitations: ["This is a simulated chart; nothing on the real screen is read"],
      },
      watch: ({ feed, recorder }, sourceId, interval) => {
        const watcher = new ScriptedWatcher(this.market, sourceId, interval);
        const scans = setInterval(async () => {
          // As with a real watcher, a scan is dated to the moment of its picture.
          const frame = await feed.frame(FRESH_MS);
          const now = frame?.takenAt ?? Date.now();
          const { status, position } = watcher.scan(now, this.run.seconds(now), this.misread);
          this.misread = undefined;
          recorder.flatSince = this.market.position ? undefined : (recorder.flatSince ?? now);
          if (position && frame) recorder.mayOpenWith([frame]);
          if (position) this.connection.event("position", position);
          this.connection.event("chart-watcher-status", status);
        }, interval);
        return { status: () => watcher.status(Date.now()), stop: () => clearInterval(scans) };
      },
    };
  }
}
