/*
 * Checks how `MediaTools` words, judges and ends ffmpeg jobs, with a real process running a shell
 * script in ffmpeg's place. `toolsWith` writes the script to a temporary folder and returns the
 * tools with the path of a log, through which a script can tell what it was given or that it has
 * started.
 */
import { appendFile, chmod, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import { testFolder } from "../testing/testFootage.ts";
import { GRAPH_FILE_OPTION } from "./filterGraph.ts";
import { defaultSpawn } from "./mediaProcess.ts";
import { MediaTools } from "./mediaTools.ts";

/** Media tools whose ffmpeg is this shell script. */
async function toolsWith(script: (log: string) => string) {
  const folder = await testFolder();
  onTestFinished(folder.remove);
  const [ffmpegPath, log] = [join(folder.path, "ffmpeg.sh"), join(folder.path, "log")];
  await writeFile(ffmpegPath, `#!/bin/sh\n${script(log)}\n`);
  await chmod(ffmpegPath, 0o755);
  const programs = { ffmpegPath, ffprobePath: "ffprobe", platform: "darwin", spawn: defaultSpawn };
  return { tools: new MediaTools(programs), log };
}

test.each([
  ["5.1", " 8. 44.100", "-filter_complex_script"],
  ["7.1", "10.  4.100", "-/filter_complex"],
])("ffmpeg %s reads a long graph from its file", async (_, libavfilter, option) => {
  const version = `libavfilter    ${libavfilter} / ${libavfilter}`;
  // Runs twice: the version question has `-version` as its first argument, the job has
  // `-hide_banner`, so only the job is logged. Major version 8 lies below the 10 that brings the
  // new option.
  const { tools, log } = await toolsWith(
    (log) => `[ "$1" = -version ] && echo "${version}" || echo "$*" > ${log}`,
  );
  await tools.runFfmpeg([GRAPH_FILE_OPTION, "graph.txt", "out.mp4"], "render");
  expect(await readFile(log, "utf8")).toContain(`${option} graph.txt out.mp4`);
});

test("a job that fails midway tells why, not how far it had come", async () => {
  const { tools } = await toolsWith(
    () => `printf 'frame=   90 fps=30 time=00:00:03.00\\rsize=   1kB\\rThe card fell out\\n' >&2; exit 1`,
  );
  await expect(tools.runFfmpeg(["out.mp4"], "render")).rejects.toThrow(
    /^FFmpeg failed with exit code 1: The card fell out$/,
  );
});

test("a job that says and writes nothing for five minutes is ended, so that others get their turn", async () => {
  // Only the intervals are faked; the process, the files and `pause` keep real time.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  // `exec` puts sleep in the shell's place, so that the kill reaches it and nothing is left
  // holding stderr open.
  const { tools, log } = await toolsWith((log) => `echo started > ${log}; exec sleep 60`);
  const output = `${log}.mp4`;
  const hanging = tools.runFfmpeg([output], "render");
  hanging.catch(() => {});
  await eventually(() => readFile(log));
  // As while a long video's index is moved to the front.
  for (let waited = 0; waited < 15 * 60_000; waited += 60_000) {
    await appendFile(output, "video");
    vi.advanceTimersByTime(60_000);
    // The file's time is asked for asynchronously, and needs real time to set the count of silent
    // checks back to zero.
    await pause(20);
  }
  expect(await Promise.race([hanging.catch(() => "ended"), pause(100, "still at work")])).toBe(
    "still at work",
  );
  // 310 seconds are 31 checks of 10 seconds, one more than the 30 allowed.
  vi.advanceTimersByTime(5 * 60_000 + 10_000);
  await expect(hanging).rejects.toThrow("FFmpeg stopped responding.");
});
