import { spawn } from "node:child_process";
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
