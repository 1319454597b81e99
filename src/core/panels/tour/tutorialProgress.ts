/*
 * Keeps each account's place in one tour, in a map and in a JSON file of step and status by
 * account id. The file is read once, by the constructor; after that model answers from the map. An
 * action computes the next progress, writes all accounts to the file and only then changes the
 * map, so a failed write leaves the account on its old step and marks it as unsaved. Because the
 * file is not read again, one instance should be the only writer of its path.
 */
import { randomUUID } from "node:crypto";
import {
  closeSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeSync,
} from "node:fs";
import { dirname } from "node:path";
import { TUTORIAL_ACTIONS, type TutorialAction, type TutorialModel } from "#contract/panels.ts";
import { isRecord } from "#model/isRecord.ts";
import type { TutorialStep } from "./tours.ts";

const SAVE_FAILED = "Couldn’t save this guide. Please try again.";
const OWNER_ONLY = 0o600;

interface Progress {
  step: number;
  status: "active" | "completed" | "skipped";
}
/**
 * Shared by every account that starts or replays, so a Progress must be replaced, never changed in
 * place.
 */
const FRESH: Progress = { step: 0, status: "active" };

/** How far each account has come in the guided tour of one panel; kept in a small file. */
export class NativeTutorialProgress {
  private readonly accounts: Map<string, Progress>;
  /**
   * Accounts whose latest write failed. Held in memory only, and cleared by the account's next
   * successful write.
   */
  private readonly unsaved = new Set<string>();

  constructor(
    private readonly path: string,
    private readonly steps: readonly TutorialStep[],
  ) {
    this.accounts = readProgress(path, steps.length);
  }

  /** The step to show; nothing without an account or once the tour has ended. */
  model(accountId: string | undefined): TutorialModel | undefined {
    if (!accountId) return undefined;
    const { step, status } = this.accounts.get(accountId) ?? FRESH;
    const current = this.steps[step];
    if (status !== "active" || !current) return undefined;
    return {
      ...current,
      step,
      total: this.steps.length,
      ...(this.unsaved.has(accountId) && { persistenceError: SAVE_FAILED }),
    };
  }

  /** True when the panel has something new to draw, be it that the step could not be saved. */
  action(accountId: string | undefined, action: string): boolean {
    if (!accountId || !isAction(action)) return false;
    const current = this.accounts.get(accountId) ?? FRESH;
    if (action !== "replay" && current.status !== "active") return false;
    const next = this.follow(current, action);
    try {
      // The new pair comes last and so wins over the account's old entry, while the map itself
      // stays untouched until the write is done.
      writeDurably(this.path, Object.fromEntries([...this.accounts, [accountId, next]]));
      this.accounts.set(accountId, next);
      this.unsaved.delete(accountId);
    } catch {
      this.unsaved.add(accountId);
    }
    return true;
  }

  private follow({ step }: Progress, action: TutorialAction): Progress {
    const last = this.steps.length - 1;
    switch (action) {
      case "replay":
        return FRESH;
      case "skip":
        return { step, status: "skipped" };
      case "previous":
        return { step: Math.max(0, step - 1), status: "active" };
      case "next":
        // With three steps, "next" leads from 0 to 1 to 2; on 2 the step stays and the status
        // becomes completed, so the index never leaves the tour.
        return step === last ? { step, status: "completed" } : { step: step + 1, status: "active" };
    }
  }
}

const isAction = (text: string): text is TutorialAction =>
  (TUTORIAL_ACTIONS as readonly string[]).includes(text);

/** What cannot be read counts as never begun. */
function readProgress(path: string, stepCount: number): Map<string, Progress> {
  // A missing file throws here as well and ends as an empty map, which is the normal first start.
  try {
    const stored: unknown = JSON.parse(readFileSync(path, "utf8"));
    if (!isRecord(stored)) return new Map();
    return new Map(
      Object.entries(stored).flatMap(([accountId, entry]) =>
        isProgress(entry, stepCount) ? [[accountId, { step: entry.step, status: entry.status }]] : [],
      ),
    );
  } catch {
    return new Map();
  }
}

/**
 * Checked against the tour's present length: of three steps, 2 passes and 3 does not. A refused
 * entry is left out without touching the others.
 */
function isProgress(value: unknown, stepCount: number): value is Progress {
  if (!isRecord(value)) return false;
  const { step, status } = value;
  return (
    Number.isInteger(step) &&
    (step as number) >= 0 &&
    (step as number) < stepCount &&
    (status === "active" || status === "completed" || status === "skipped")
  );
}

/** Does not return before all is written, so that two presses never write over each other. */
function writeDurably(path: string, value: unknown): void {
  mkdirSync(dirname(path), { recursive: true });
  // In the same folder as the target, because a rename replaces a file in one step only within one
  // file system.
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    // "wx" fails rather than open a file that already exists.
    const file = openSync(temporary, "wx", OWNER_ONLY);
    try {
      writeSync(file, JSON.stringify(value));
      // Flushed before the rename, so that a crash does not leave the final name on content that
      // never reached the disk.
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameSync(temporary, path);
  } finally {
    // After a successful rename there is nothing left to remove, which force accepts; after a
    // failure this clears the leftover.
    rmSync(temporary, { force: true });
  }
}
