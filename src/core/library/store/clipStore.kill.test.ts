import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { silentLogger } from "../../common/index.ts";
import { ClipStore } from "../index.ts";
import { temporaryFolder } from "../testing/clips.ts";
import { randomWrite, WRITES } from "../testing/randomWriter.ts";

const LATEST_KILL_MS = 2500;
const WRITER = `
  const { runnerImport } = await import("vite");
  const { module } = await runnerImport("${join(import.meta.dirname, "../testing/randomWriter.ts")}");
  await module.writeAtRandom(process.argv[1]);
`;

/** Kills a writing process at any moment; answers the number of its last confirmed write. */
async function killWriter(path: string): Promise<number> {
  const writer = spawn(process.execPath, ["--input-type=module", "-e", WRITER, path], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  let output = "";
  writer.stdout.setEncoding("utf8").on("data", (text) => {
    output += text;
  });
  const closed = once(writer, "close");
  await Promise.race([once(writer.stdout, "data"), closed]);
  await pause(Math.random() * LATEST_KILL_MS);
  writer.kill("SIGKILL");
  await closed;
  return Number(output.trimEnd().split("\n").at(-1));
}

const stateAfter = (writes: number): Map<string, number> =>
  new Map(Array.from({ length: writes }, (_, index) => [randomWrite(index + 1).id, index + 1]));

test("a kill at any moment leaves a library that loads, with the last confirmed write in it", {
  timeout: 120_000,
}, async () => {
  const folder = temporaryFolder(onTestFinished);
  const paths = Array.from({ length: 4 }, (_, index) => join(folder, `state-${index}.json`));
  const confirmed = await Promise.all(paths.map(killWriter));

  for (const [index, path] of paths.entries()) {
    const store = new ClipStore(path, { logger: silentLogger });
    expect(await store.load()).toMatchObject({ status: "loaded" });
    const written = new Map(store.getClips().map(({ id, quantity }) => [id, quantity]));
    const last = confirmed[index]!;
    const newest = Math.max(...written.values());
    expect(newest).toBeGreaterThanOrEqual(last);
    expect(newest).toBeLessThanOrEqual(Math.min(WRITES, last + 1));
    expect(written).toEqual(stateAfter(newest));
  }
});
