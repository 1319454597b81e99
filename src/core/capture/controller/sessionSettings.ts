import type { Rect } from "#model/geometry.ts";
import type { AppSettings } from "#model/settings.ts";

const WHOLE_SOURCE_TOLERANCE = 0.001;

/** The settings, the framing and the detection switch that the running session works with. */
export class SessionSettings {
  autoMode: boolean;
  /** The region picked for this session; the stored one serves when there is none. */
  region?: Rect;

  constructor(public current: AppSettings) {
    this.autoMode = current.autoModeEnabled;
  }

  /** In "on-trade" mode nothing is written before the entry. */
  get preRollSeconds(): number {
    return this.current.recordMode === "on-trade" ? 0 : this.current.preRollSeconds;
  }

  /** Absent when it would crop nothing. */
  get activeRegion(): Rect | undefined {
    const region = this.region ?? this.current.captureRegion;
    return region && !isWholeSource(region) ? region : undefined;
  }
}

const isWholeSource = ({ x, y, width, height }: Rect): boolean =>
  [x, y, width - 1, height - 1].every((offset) => Math.abs(offset) <= WHOLE_SOURCE_TOLERANCE);
