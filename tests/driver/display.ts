import { spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable } from "node:stream";

export interface VirtualDisplay {
  /** What DISPLAY says, such as ":99". */
  name: string;
  stop(): void;
}

/** An X display that nobody looks at, for what needs real windows. */
export async function startDisplay(size = "1920x1080"): Promise<VirtualDisplay> {
  const server = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", `${size}x24`, "-nolisten", "tcp"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  const number = await new Promise<string>((resolve, reject) => {
    server.on("error", reject);
    server.on("exit", () => reject(new Error("The virtual display ended at once.")));
    (server.stdio[3] as Readable).once("data", (data) => resolve(String(data).trim()));
  });
  return { name: `:${number}`, stop: () => void server.kill() };
}

/** A virtual display with a window manager, which gives windows their frames and the keyboard, and minimises them. */
export async function startManagedDisplay(size?: string): Promise<VirtualDisplay> {
  const display = await startDisplay(size);
  const manager = spawn("openbox", ["--sm-disable", "--startup", "echo ready"], {
    env: { ...process.env, DISPLAY: display.name },
    stdio: ["ignore", "pipe", "ignore"],
  });
  await once(manager.stdout, "data");
  // The manager ends with its display.
  return display;
}
