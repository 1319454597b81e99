import { readFileSync, writeFileSync } from "node:fs";
import { z } from "zod";
import { parseJson } from "#core/common/index.ts";

const attemptSchema = z.object({ version: z.string(), from: z.string() });

/** Remembers the update that is being installed, since the installer reports to nobody once the application has ended. */
export class InstallAttempt {
  constructor(
    private readonly path: string,
    private readonly runningVersion: string,
  ) {}

  /** The version that the system refused to install: the one that it was to replace still runs. */
  get refused(): string | undefined {
    try {
      const { version, from } = attemptSchema.parse(parseJson(readFileSync(this.path, "utf8")));
      return from === this.runningVersion ? version : undefined;
    } catch {
      return undefined;
    }
  }

  /** Writes without a pause, as the application is about to end. */
  note(version: string): void {
    try {
      writeFileSync(this.path, JSON.stringify({ version, from: this.runningVersion }));
    } catch (error) {
      console.warn("[updates]", error);
    }
  }
}
