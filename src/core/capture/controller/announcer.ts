import type { DesktopEvent, DesktopNotice } from "#contract/desktopApi.ts";
import { describeError } from "#core/common/index.ts";
import { isoTime } from "../trades/tradeClip.ts";

const RECENT_ERRORS = 50;

/** Capture's voice: events and notices for the user, and the latest failures for the diagnostics. */
export class Announcer {
  recentErrors: readonly string[] = [];

  constructor(
    readonly publish: (event: DesktopEvent) => void,
    /** Something has changed from which the status and the pill are derived. */
    readonly stateChanged: () => void,
    private readonly now: () => number,
  ) {}

  /** `clipId`: the clip that it is about. */
  notice(level: DesktopNotice["level"], title: string, message: string, clipId?: string): void {
    this.publish({ type: "notice", payload: { level, title, message, clipId } });
  }

  /** A failure that the session survives. */
  warn(title: string, error: unknown): void {
    this.notice("warning", title, describeError(error));
  }

  /** Keeps the failure for the diagnostics and answers its message. */
  recordError(error: unknown): string {
    const message = describeError(error);
    this.recentErrors = [...this.recentErrors, `${isoTime(this.now())} ${message}`].slice(-RECENT_ERRORS);
    return message;
  }
}
