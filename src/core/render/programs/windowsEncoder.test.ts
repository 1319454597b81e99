/*
 * Checks the Windows export policy as a plain rewriting of arguments, and then in `MediaTools`
 * with a shell script in ffmpeg's place. The order of the script's log shows that libx264 jobs
 * take turns, that a copying job runs beside them, and that failed hardware gives way to software.
 */
import { chmod, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { testFolder } from "../testing/testFootage.ts";
import { defaultSpawn } from "./mediaProcess.ts";
import { MediaTools } from "./mediaTools.ts";
import { applyWindowsExportPolicy } from "./windowsEncoder.ts";

const words = (text: string) => text.split(" ");

test.each([
  [
    "the graphics card encodes at the same quality",
    "-y -i chart -i camera -filter_complex graph -c:v libx264 -preset veryfast -crf 20 -pix_fmt yuv420p out",
    "h264_qsv",
    "-filter_threads 2 -filter_complex_threads 2 -y -threads 2 -i chart -threads 2 -i camera -threads 2 -filter_complex graph -c:v h264_qsv -preset medium -global_quality 20 -look_ahead 0 -pix_fmt nv12 out",
  ],
  [
    "a run that encodes nothing only gets few threads",
    "-threads 8 -i chart -c copy out",
    "h264_nvenc",
    "-filter_threads 2 -filter_complex_threads 2 -threads 2 -i chart -threads 2 -c copy out",
  ],
  ["a run without input stays", "-hide_banner -encoders", undefined, "-hide_banner -encoders"],
] as const)("%s", (_, args, encoder, expected) => {
  // A fixed count of 8 processors gives 8 / 4 = 2 threads on whatever computer runs the test.
  expect(applyWindowsExportPolicy(words(args), encoder, 8)).toEqual(words(expected));
});

test("encoders take turns and let others through, and what no hardware can encode is done in software", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.spyOn(console, "info").mockImplementation(() => {});
  const folder = await testFolder();
  const log = join(folder.path, "log");
  const opened = join(folder.path, "opened");
  const ffmpegPath = join(folder.path, "ffmpeg.sh");
  // Lists two encoders: the first fails its trial, the second fails in the job itself.
  const script = `#!/bin/sh
case "$*" in
  *-encoders*) echo " V....D h264_amf x"; echo " V....D h264_nvenc x"; exit 0;;
  *color=*nvenc*) echo "trial nvenc" >> ${log}; exit 1;;
  *color=*amf*) echo "trial amf" >> ${log}; exit 0;;
  *copy*) touch ${opened}; exit 0;;
esac
for last; do :; done
encoder=software; case "$*" in *h264_amf*) encoder=amf;; esac
echo "start $last $encoder" >> ${log}
for try in $(seq 200); do [ -e ${opened} ] && break; sleep 0.05; done
[ -e ${opened} ] && echo "end $last" >> ${log}
[ $encoder = software ]
`;
  // A trial is known by its `color=` source. An encoding job waits up to 200 times 0.05 = 10
  // seconds for the file that only the copying job creates, and logs no end without it, so a copy
  // queued behind the encoders would fail the test. Only software encoding exits with 0.
  await writeFile(ffmpegPath, script);
  await chmod(ffmpegPath, 0o755);
  const options = { ffmpegPath, ffprobePath: "ffprobe", platform: "win32" };
  const tools = new MediaTools({ ...options, spawn: defaultSpawn });
  await Promise.all([
    tools.runFfmpeg(words("-i in -c:v libx264 first"), "render"),
    tools.runFfmpeg(words("-i in -c:v libx264 second"), "render"),
    tools.runFfmpeg(words("-i in -c copy clip"), "render"),
  ]);
  // The encoder that fails its trial is rejected for good, so it is tried once. The one that fails
  // in a job is passed over for that job only, which is why the second job starts with it again,
  // without a new trial.
  expect((await readFile(log, "utf8")).trim().split("\n")).toEqual([
    "trial nvenc",
    "trial amf",
    "start first amf",
    "end first",
    "start first software",
    "end first",
    "start second amf",
    "end second",
    "start second software",
    "end second",
  ]);
  await folder.remove();
});
