import { execFile } from "node:child_process";
import { promisify } from "node:util";

/** Three things that `node-screenshots` cannot do, done through each system's own scripting. */

const run = promisify(execFile);
const CHECK_PATIENCE_MS = 5_000;
const ANSWER_PATIENCE_MS = 240_000;

/** Asks macOS by a script. The answer is about the application that has started the script, which is the helper. */
async function askMac(framework: string, call: string, timeout: number): Promise<boolean> {
  const script = `ObjC.import("${framework}"); ObjC.bindFunction("${call}", ["bool", []]); $.${call}()`;
  const { stdout } = await run("/usr/bin/osascript", ["-l", "JavaScript", "-e", script], { timeout });
  return stdout.trim() === "true";
}

export const hasScreenGrant = (how: "check" | "ask"): Promise<boolean> =>
  (how === "ask"
    ? askMac("CoreGraphics", "CGRequestScreenCaptureAccess", ANSWER_PATIENCE_MS)
    : askMac("CoreGraphics", "CGPreflightScreenCaptureAccess", CHECK_PATIENCE_MS)
  )
    // When the system cannot be asked, the attempt to record will tell.
    .catch(() => true);

/** Whether the user has allowed the helper to control the computer, under Accessibility. */
export const isTrusted = (): Promise<boolean> =>
  askMac("ApplicationServices", "AXIsProcessTrusted", CHECK_PATIENCE_MS).catch(() => false);

const SHOW_RESTORED = 9;
/**
 * Windows lets only the front application and its children raise a window, and this script is a grandchild. So it
 * attaches its thread to that of the front window, which has the same right.
 */
const RAISER = `
  [DllImport("user32.dll")] static extern bool IsIconic(IntPtr window);
  [DllImport("user32.dll")] static extern bool ShowWindowAsync(IntPtr window, int how);
  [DllImport("user32.dll")] static extern IntPtr GetForegroundWindow();
  [DllImport("user32.dll")] static extern bool SetForegroundWindow(IntPtr window);
  [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, IntPtr process);
  [DllImport("user32.dll")] static extern bool AttachThreadInput(uint thread, uint to, bool attach);
  [DllImport("kernel32.dll")] static extern uint GetCurrentThreadId();

  public static bool Raise(IntPtr window) {
    if (IsIconic(window)) ShowWindowAsync(window, ${SHOW_RESTORED});
    uint own = GetCurrentThreadId();
    uint front = GetWindowThreadProcessId(GetForegroundWindow(), IntPtr.Zero);
    bool isAttached = AttachThreadInput(own, front, true);
    SetForegroundWindow(window);
    if (isAttached) AttachThreadInput(own, front, false);
    // The window's own thread brings it forward, which may take a moment.
    for (int look = 0; look < 25; look++) {
      if (GetForegroundWindow() == window && !IsIconic(window)) return true;
      System.Threading.Thread.Sleep(20);
    }
    return false;
  }`;

export async function raiseWindow(handle: number): Promise<{ raised: boolean; detail: string }> {
  if (!Number.isSafeInteger(handle)) throw new Error("Only a window can be brought forward.");
  if (process.platform !== "win32")
    return { raised: false, detail: "Only Windows lets the helper bring a window forward." };
  const raiser = `Add-Type -PassThru -Name Raiser -MemberDefinition @'\n${RAISER}\n'@`;
  const script = `(${raiser})::Raise([IntPtr]${handle})`;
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
