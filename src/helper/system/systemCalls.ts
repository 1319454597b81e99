import { execFile } from "node:child_process";
import { promisify } from "node:util";

/** Two things that the addon cannot do, asked through each system's own scripting. */

const run = promisify(execFile);
const CHECK_PATIENCE_MS = 5_000;
const ANSWER_PATIENCE_MS = 240_000;

/** macOS answers for the application that a process was started by, which is the helper. */
export async function hasScreenGrant(how: "check" | "ask"): Promise<boolean> {
  const call = how === "ask" ? "CGRequestScreenCaptureAccess" : "CGPreflightScreenCaptureAccess";
  const script = `ObjC.import("CoreGraphics"); ObjC.bindFunction("${call}", ["bool", []]); $.${call}()`;
  const timeout = how === "ask" ? ANSWER_PATIENCE_MS : CHECK_PATIENCE_MS;
  return run("/usr/bin/osascript", ["-l", "JavaScript", "-e", script], { timeout }).then(
    ({ stdout }) => stdout.trim() === "true",
    // Where the system cannot be asked, recording itself tells.
    () => true,
  );
}

const SHOW_RESTORED = 9;
const USER32 = [
  "bool IsIconic(IntPtr w)",
  "bool ShowWindow(IntPtr w, int how)",
  "bool SetForegroundWindow(IntPtr w)",
  "void mouse_event(int flags, int x, int y, int data, IntPtr extra)",
]
  .map((signature) => `[DllImport("user32.dll")] public static extern ${signature};`)
  .join(" ");

export async function raiseWindow(handle: number): Promise<{ raised: boolean; detail: string }> {
  if (!Number.isSafeInteger(handle)) throw new Error("Only a window can be brought forward.");
  if (process.platform !== "win32")
    return { raised: false, detail: "Only Windows lets the helper bring a window forward." };
  const script = [
    `$user = Add-Type -PassThru -Name User -MemberDefinition '${USER32}'`,
    `$window = [IntPtr]${handle}`,
    `if ($user::IsIconic($window)) { $null = $user::ShowWindow($window, ${SHOW_RESTORED}) }`,
    // The right to raise passes to the front application's children only; the sender of the last input has it too.
    "$user::mouse_event(0, 0, 0, 0, [IntPtr]::Zero)",
    "$user::SetForegroundWindow($window)",
  ].join("; ");
  const encoded = Buffer.from(script, "utf16le").toString("base64");
  const { stdout } = await run(
    "powershell.exe",
    ["-NoProfile", "-NonInteractive", "-EncodedCommand", encoded],
    {
      timeout: CHECK_PATIENCE_MS,
      windowsHide: true,
    },
  );
  const raised = stdout.trim() === "True";
  return { raised, detail: raised ? "The window is in front." : "Windows kept another window in front." };
}
