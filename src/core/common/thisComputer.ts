import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { homedir, hostname } from "node:os";
import { join } from "node:path";
import { IS_INSTALLED_BUILD } from "./deployment.ts";
import { sha256Of } from "./sha256.ts";

const PATIENCE_MS = 5_000;
const ID = /[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}/i;

/** Null where the system could not tell, as at a very busy start. */
let machine: string | null | undefined;

/**
 * Marks what only this computer may write, recover or delete in folders that it may share with others, as by a sync
 * program. The system tells who it is, and no file of ours: settings get lost, and are copied to the next computer.
 */
export function markOfThisComputer(): string {
  if (machine === undefined) machine = machineId();
  // A development run may have a home of its own.
  const home = (IS_INSTALLED_BUILD ? undefined : process.env.VELMORA_HOME) ?? homedir();
  return `computer-${sha256Of(`${machine ?? hostname()} ${home}`).slice(0, 12)}`;
}

/** What a file tells of who wrote it: nothing where that is not certain. */
export function markOfWriter(): string | undefined {
  const mark = markOfThisComputer();
  return machine ? mark : undefined;
}

/** Whether a file was certainly written by another computer. Not every one tells who wrote it. */
export function isOfOtherComputer(writer: unknown): boolean {
  const own = markOfWriter();
  return writer !== undefined && own !== undefined && writer !== own;
}

function machineId(): string | null {
  const ask = (program: string, ...question: string[]) =>
    ID.exec(
      execFileSync(program, question, {
        encoding: "utf8",
        timeout: PATIENCE_MS,
        stdio: ["ignore", "pipe", "ignore"],
        windowsHide: true,
      }),
    )![0];
  try {
    if (process.platform === "darwin") return ask("/usr/sbin/ioreg", "-rd1", "-c", "IOPlatformExpertDevice");
    if (process.platform !== "win32") return readFileSync("/etc/machine-id", "utf8").trim();
    const registry = join(process.env.SystemRoot ?? "C:\\Windows", "System32", "reg.exe");
    return ask(registry, "query", "HKLM\\SOFTWARE\\Microsoft\\Cryptography", "/v", "MachineGuid");
  } catch {
    return null;
  }
}
