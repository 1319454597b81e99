/**
 * The course of a trade's footage, from the first segment to its clip's folder. Whatever happens to it, a restart, a
 * stop or a new start of the application, is one of these events.
 */

export type FootageStage =
  /** A helper records it. */
  | "open"
  /** Its trade has ended, and somebody still has to hand it over. */
  | "closed"
  /** It is on its way into the clip's folder. */
  | "delivered"
  | "landed"
  /** It is not to be had now, but may turn up, as on a drive that was away. */
  | "missing";

export type FootageEvent =
  | "trade closed"
  /** The helper refuses to finish the trade. */
  | "refused"
  /** A lost helper's footage of a trade that goes on. */
  | "part delivered"
  /** By its helper, or found on disk. */
  | "delivered"
  /** No helper will hand over what was recorded before now, and the disk holds no more of it. */
  | "abandoned"
  /** What was delivered is on the clip. */
  | "landed"
  /** There is nothing on the clip. */
  | "found empty"
  /** It could not be brought there, and stays where it was. */
  | "not saved";

type FootageOrder = "bring to clip" | "tell saved" | "tell missing";

type Step = readonly [FootageStage, FootageOrder?];

const COURSE: Record<FootageStage, Partial<Record<FootageEvent, Step>>> = {
  open: { "trade closed": ["closed"], "part delivered": ["open", "bring to clip"] },
  closed: {
    refused: ["missing"],
    "part delivered": ["closed", "bring to clip"],
    delivered: ["delivered", "bring to clip"],
    // Its clip may have a part already.
    abandoned: ["delivered", "bring to clip"],
  },
  delivered: {
    landed: ["landed", "tell saved"],
    "found empty": ["missing", "tell missing"],
    "not saved": ["missing"],
  },
  landed: {},
  missing: { delivered: ["delivered", "bring to clip"] },
};

/** An event that means nothing at this stage changes nothing. */
export const follow = (stage: FootageStage, event: FootageEvent): Step => COURSE[stage][event] ?? [stage];
