import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { homedir, hostname } from "node:os";
import { join } from "node:path";
import { IS_INSTALLED_BUILD } from "./deployment.ts";
import { sha256Of } from "./sha256.ts";

const PATIENCE_MS = 5_000;
const ID = /[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}/i;

let machine: string | undefined;
/** The system has not told who this computer is, which goes by its name meanwhile. */
let isUncertain = false;

/**
 * Marks what only this computer may write, recover or delete in folders that it may share with others, as by a sync
 * program. The system tells who it is, and no file of ours: settings get lost, and are copied to the next computer.
 */
export function markOfThisComputer(): string {
  machine ??= machineId();
  return markOf(machine);
}

/** Whether the mark in a file is another computer's. Earlier versions wrote none, and this one may be known only by name. */
export const isOfOtherComputer = (mark: unknown): boolean =>
  mark !== undefined && mark !== markOfThisComputer() && mark !== markOf(hostname()) && !isUncertain;

function markOf(computer: string): string {
  // A development run may have a home of its own.
  const home = (IS_INSTALLED_BUILD ? undefined : process.env.VELMORA_HOME) ?? homedir();
  return `computer-${sha256Of(`${computer} ${home}`).slice(0, 12)}`;
}

function machineId(): string {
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
    // A busy system may tell it the next time.
    isUncertain = process.platform !== "linux";
    return hostname();
  }
}
