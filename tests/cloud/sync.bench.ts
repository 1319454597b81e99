import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { startService } from "#simulators/service/index.ts";
import { writeLibrary } from "../driver/clips.ts";
import { clipOfSize, giveConsent, MIB } from "../driver/cloud.ts";
import { skipGuides } from "../driver/guides.ts";
import { OnlineComputer } from "../driver/onlineComputer.ts";

const BYTES = 1024 * MIB;
const MEMORY_LIMIT_MB = 100;
const ANSWER_LIMIT_MS = 100;

let measured: ReturnType<typeof measure> | undefined;
const figure = (name: keyof Awaited<ReturnType<typeof measure>>) => async () => {
  measured ??= measure();
  return (await measured)[name];
};

/** One upload of 1 GiB by the running application, from the wish until the service is asked to verify it. */
export const figures = {
  upload: figure("time"),
  "upload-memory": figure("memory"),
  /** The slowest answer to a request of the page meanwhile. */
  "upload-answer": figure("answer"),
};

/** Timed in the page: this process is the storage too, and busy with that. */
const TIMED_REQUEST =
  "(async (start) => (await velmora.listLayouts(), performance.now() - start))(performance.now())";

/** Hashes the file, then sends it as one stream; prints how long that took. */
const BARE_UPLOAD = `
  const { createReadStream } = require("node:fs");
  const { pipeline } = require("node:stream/promises");
  const [path, address, size] = process.argv.slice(1);
  const read = () => createReadStream(path, { highWaterMark: ${MIB} });
  const headers = { "content-type": "video/mp4", "content-length": size, "content-range": "bytes 0-" + (size - 1) + "/" + size };
  const start = performance.now();
  pipeline(read(), require("node:crypto").createHash("sha256")).then(() =>
    read().pipe(require("node:http").request(address, { method: "PUT", headers }, ({ statusCode }) => {
      console.log(statusCode === 200 ? performance.now() - start : NaN);
      process.exit();
    })),
  );`;

async function measure() {
  const service = await startService();
  const computer = new OnlineComputer(service);
  try {
    const clip = clipOfSize(computer.home, BYTES);
    writeLibrary(computer.home, [clip]);
    await computer.open();
    await skipGuides(computer.page, service.trader);
    await computer.signIn(service.trader);
    await giveConsent(computer);

    const { storage } = service.state;
    const session = storage.open(BYTES, "video/mp4");
    const bare = spawn(process.execPath, [
      "-e",
      BARE_UPLOAD,
      clip.rawPath!,
      storage.addressOf(session),
      `${BYTES}`,
    ]);
    const baseline = Number(String(await once(bare.stdout, "data")));
    storage.close(session);

    const residentMb = () =>
      Number(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${computer.pid}/status`, "utf8"))?.[1]) / 1024;
    const before = residentMb();
    const start = performance.now();
    let elapsed = 0;
    void service.faults.hold("POST /v1/clips/:clipId/uploads/:uploadId/finalize").reached.then(() => {
      elapsed = performance.now() - start;
    });
    await computer.send({ type: "account.cloud.upload", clip_id: clip.id, source: "raw" });
    let [growth, slowest] = [0, 0];
    while (elapsed === 0 && performance.now() - start < 300_000) {
      slowest = Math.max(slowest, await computer.page.evaluate<number>(TIMED_REQUEST));
      growth = Math.max(growth, residentMb() - before);
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
    return {
      time: { value: elapsed || Number.NaN, unit: "ms", baseline },
      memory: { value: growth, unit: "MB", baseline: MEMORY_LIMIT_MB },
      answer: { value: slowest, unit: "ms", baseline: ANSWER_LIMIT_MS },
    };
  } finally {
    await computer.remove();
    await service.stop();
  }
}
