import type { ChartObservation } from "#contract/capture.ts";
import type { Anchor } from "../reader/roles/heldPosition.ts";

/** The position that is believed to be open. */
export interface Held {
  size: number;
  anchor: Anchor;
  seen: ChartObservation;
  /** Its chart was out of sight, and has not shown it since. */
  lost?: { seenAt: number; worthOfPoint?: number };
  /**
   * Its chart comes into view anew, and may draw it so much later. Only its entry price and its side will tell whether it is
   * still the same.
   */
  loadingMs?: number;
}
