/** How the system names a full disk. */
const NO_ROOM = "ENOSPC";
const DISK_FULL = "The disk is full. Velmora records again as soon as there is room.";
/** Trouble counts as over only after this long: on a nearly full disk it ends and begins again every few seconds. */
const TROUBLE_IS_OVER_MS = 60_000;

export const isFullDisk = (reason: string): boolean => reason.includes(NO_ROOM);

/** Reports a failing disk once, and lets everything else go on. */
export class DiskTroubles {
  /** Trouble → when it was last met. */
  private readonly met = new Map<string, number>();

  constructor(
    private readonly tellUser: (message: string) => void,
    private readonly now: () => number,
  ) {}

  attempt(change: () => void): void {
    try {
      change();
    } catch (error) {
      this.tell("The capture cache could not be updated", (error as Error).message);
    }
  }

  /** Answers the sentence, which the user hears once. */
  tell(trouble: string, reason: string): string {
    const [kind, message] = isFullDisk(reason) ? [DISK_FULL, DISK_FULL] : [trouble, `${trouble}: ${reason}`];
    const [now, lastMet = -Infinity] = [this.now(), this.met.get(kind)];
    this.met.set(kind, now);
    if (now - lastMet > TROUBLE_IS_OVER_MS) this.tellUser(message);
    return message;
  }
}
