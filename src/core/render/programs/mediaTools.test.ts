import { chmod, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { testFolder } from "../testing/testFootage.ts";
import { GRAPH_FILE_OPTION } from "./filterGraph.ts";
import { defaultSpawn } from "./mediaProcess.ts";
import { MediaTools } from "./mediaTools.ts";

test.each([
  ["5.1", " 8. 44.100", "-filter_complex_script"],
  ["7.1", "10.  4.100", "-/filter_complex"],
])("ffmpeg %s reads a long graph from its file", async (_, libavfilter, option) => {
  const folder = await testFolder();
  onTestFinished(folder.remove);
  const ffmpegPath = join(folder.path, "ffmpeg.sh");
  const log = join(folder.path, "log");
  await writeFile(
    ffmpegPath,
    `#!/bin/sh\n[ "$1" = -version ] && echo "libavfilter    ${libavfilter} / ${libavfilter}" || echo "$*" > ${log}\n`,
  );
  await chmod(ffmpegPath, 0o755);
  const options = { ffmpegPath, ffprobePath: "ffprobe", platform: "darwin" };
  const tools = new MediaTools({ ...options, spawn: defaultSpawn });
  await tools.runFfmpeg([GRAPH_FILE_OPTION, "graph.txt", "out.mp4"], "render");
  expect(await readFile(log, "utf8")).toContain(`${option} graph.txt out.mp4`);
});
