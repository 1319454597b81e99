import type { CaptureRegion } from "#model/captureRegion.ts";
import { effectiveRegion } from "#model/exporting/exportCanvas.ts";
import { FULL_SOURCE } from "#model/geometry.ts";
import type { AppSettings } from "#model/settings.ts";
import type { Framing } from "../trades/tradeClip.ts";
import type { CaptureLibrary } from "./collaborators.ts";

/** The settings and the region that the running session works with. */
export class SessionSettings {
  current: AppSettings;
  /** The region picked for this session; the stored one serves when there is none. */
  picked?: CaptureRegion;

  constructor(private readonly library: Pick<CaptureLibrary, "getSettings" | "updateSettings">) {
    this.current = library.getSettings();
  }

  get region(): CaptureRegion {
    return this.picked ?? this.current.captureRegion ?? FULL_SOURCE;
  }

  get framing(): Framing {
    const { recordMode, preRollSeconds, postRollSeconds, defaultTemplate } = this.current;
    return {
      // In "on-trade" mode nothing is written before the entry.
      preRollSeconds: recordMode === "on-trade" ? 0 : preRollSeconds,
      postRollSeconds,
      template: defaultTemplate,
      region: effectiveRegion(this.region),
    };
  }

  apply(patch: Partial<AppSettings> | undefined): void {
    this.current = { ...this.current, ...patch };
  }

  /** The change holds for the session even when it cannot be saved. */
  async save(patch: Partial<AppSettings>): Promise<void> {
    this.apply(patch);
    this.current = await this.library.updateSettings(patch);
  }
}
