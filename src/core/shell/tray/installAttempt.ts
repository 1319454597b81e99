import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { z } from "zod";
import { parseJson } from "#core/common/index.ts";

const attemptSchema = z.object({
  version: z.string(),
  /** The version that was to be replaced: when it still runs, the system refused the update. */
  from: z.string(),
  reason: z.string().optional(),
  isTold: z.boolean().optional(),
});
type Attempt = z.infer<typeof attemptSchema>;

/** Remembers the update that is being installed, since the installer reports to nobody once the application has ended. */
export class InstallAttempt {
  /** The update that the system refused, as long as the version before it runs. */
  readonly refused?: Attempt;

  constructor(
    private readonly path: string,
    private readonly runningVersion: string,
  ) {
    const attempt = this.read();
    if (attempt?.from === runningVersion) this.refused = attempt;
    else if (attempt) rmSync(path, { force: true });
  }

  /** Before the installer takes over, and again with the reason when the system refuses at once. */
  note(version: string, reason?: string): void {
    this.write({ version, from: this.runningVersion, reason });
  }

  told(): void {
    if (this.refused) this.write({ ...this.refused, isTold: true });
  }

  private read(): Attempt | undefined {
    try {
      return attemptSchema.safeParse(parseJson(readFileSync(this.path, "utf8"))).data;
    } catch {
      return undefined;
    }
  }

  /** At once: the application is about to end. */
  private write(attempt: Attempt): void {
    try {
      writeFileSync(this.path, JSON.stringify(attempt));
    } catch (error) {
      console.warn("[updates]", error);
    }
  }
}
