import { chmodSync, mkdirSync, openSync, readdirSync, rmSync } from "node:fs";
import { connect, createServer, type Server, type Socket } from "node:net";
import { join } from "node:path";

const HAND_OVER_WAIT_MS = 5000;
const HAND_OVER_LIMIT = 64 * 1024;
const ATTEMPTS = 5;

export interface Instance {
  /** Nobody else runs on this folder; what later starts hand over arrives here. */
  first: boolean;
  /** Tells the instance that was first; false when it is no longer there. */
  handOver(message: unknown): Promise<boolean>;
}

/**
 * One running instance per user-data folder. The lock is a numbered socket in a folder that only its user can enter.
 * When the newest one no longer answers, the next number is taken: only one of several starts can make that name.
 */
export async function openInstance(
  userData: string,
  received: (handedOver: unknown) => void,
): Promise<Instance> {
  const folder = openSocketFolder(userData);
  const server = createServer((socket) => void readHandOver(socket, received)).unref();
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const earlier = readdirSync(folder);
    const newest = Math.max(0, ...earlier.map((name) => Number(name) || 0));
    const address = join(folder, String(newest));
    if (await send(address, ""))
      return {
        first: false,
        handOver: (message) => send(address, JSON.stringify(message)),
      };
    if (!(await listen(server, join(folder, String(newest + 1))))) continue;
    for (const name of earlier) rmSync(join(folder, name), { force: true });
    return { first: true, handOver: async () => true };
  }
  throw new Error(`Velmora could not find out whether it runs already on ${userData}.`);
}

/** A socket's path may have only about a hundred bytes, so the folder is named by its open descriptor. */
function openSocketFolder(userData: string): string {
  const folder = join(userData, "instance");
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  chmodSync(folder, 0o700);
  return `/proc/self/fd/${openSync(folder, "r")}`;
}

/** False when another start has taken the address. */
function listen(server: Server, address: string): Promise<boolean> {
  return new Promise((resolve, reject) => {
    server.once("error", (error: NodeJS.ErrnoException) =>
      error.code === "EADDRINUSE" ? resolve(false) : reject(error),
    );
    server.listen(address, () => resolve(true));
  });
}

async function readHandOver(socket: Socket, received: (handedOver: unknown) => void): Promise<void> {
  socket.setTimeout(HAND_OVER_WAIT_MS, () => socket.destroy());
  let text = "";
  try {
    for await (const part of socket.setEncoding("utf8")) {
      text += part;
      if (text.length > HAND_OVER_LIMIT) return;
    }
    received(JSON.parse(text));
  } catch {
    // Whoever called only asked whether somebody is here.
  } finally {
    socket.destroy();
  }
}

/** Whether somebody listens there. A running instance that does not take the text in time keeps the lock all the same. */
function send(address: string, text: string): Promise<boolean> {
  return new Promise((resolve) => {
    let reached = false;
    const socket = connect(address, () => {
      reached = true;
      socket.end(text);
    });
    socket.setTimeout(HAND_OVER_WAIT_MS, () => socket.destroy());
    socket.on("error", () => {});
    socket.on("close", () => resolve(reached));
    socket.resume();
  });
}
