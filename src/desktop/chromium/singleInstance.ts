import { createHash, randomBytes } from "node:crypto";
import { existsSync, linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { connect, createServer, type Socket } from "node:net";
import { join } from "node:path";

const HAND_OVER_WAIT_MS = 5000;
const HAND_OVER_LIMIT = 64 * 1024;

export interface Instance {
  /** Nobody else runs on this folder; what later starts hand over arrives here. */
  first: boolean;
  /** Tells the instance that was first. */
  handOver(message: unknown): Promise<void>;
}

/**
 * One running instance per user-data folder. The lock is a socket name that the kernel frees when its owner ends, so
 * a crash leaves nothing stale. The folder keeps a key that only its user can read; whoever hands something over
 * shows it.
 */
export async function openInstance(
  folder: string,
  received: (handedOver: unknown) => void,
): Promise<Instance> {
  const key = instanceKey(folder);
  const address = `\0velmora-${createHash("sha256").update(key).digest("hex")}`;
  const server = createServer((socket) => void readHandOver(socket, key, received));
  server.unref();
  const first = await new Promise<boolean>((resolve, reject) => {
    server.once("error", (error: NodeJS.ErrnoException) =>
      error.code === "EADDRINUSE" ? resolve(false) : reject(error),
    );
    server.listen(address, () => resolve(true));
  });
  return { first, handOver: (message) => sendHandOver(address, JSON.stringify({ key, handOver: message })) };
}

function instanceKey(folder: string): string {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const path = join(folder, "instance-key");
  if (!existsSync(path)) {
    // Two first starts at once must agree: the first link counts, and it only ever names a whole key.
    const draft = `${path}.${process.pid}`;
    writeFileSync(draft, randomBytes(32).toString("hex"), { mode: 0o600 });
    try {
      linkSync(draft, path);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    } finally {
      rmSync(draft);
    }
  }
  return readFileSync(path, "utf8");
}

async function readHandOver(
  socket: Socket,
  key: string,
  received: (handedOver: unknown) => void,
): Promise<void> {
  socket.setTimeout(HAND_OVER_WAIT_MS, () => socket.destroy());
  let text = "";
  try {
    for await (const part of socket.setEncoding("utf8")) {
      text += part;
      if (text.length > HAND_OVER_LIMIT) return;
    }
    const message = JSON.parse(text) as { key?: unknown; handOver?: unknown };
    if (message?.key === key) received(message.handOver);
  } catch {
    // Whoever called did not speak our language.
  } finally {
    socket.destroy();
  }
}

/** A running instance that does not take it in time keeps the lock all the same. */
function sendHandOver(address: string, text: string): Promise<void> {
  return new Promise((resolve) => {
    const socket = connect(address, () => socket.end(text));
    socket.setTimeout(HAND_OVER_WAIT_MS, () => socket.destroy());
    socket.on("error", () => {});
    socket.on("close", () => resolve());
    socket.resume();
  });
}
