import { chmod, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { defaultSpawn } from "../programs/mediaProcess.ts";
import { MediaTools } from "../programs/mediaTools.ts";
import { testFolder } from "../testing/testFootage.ts";
import { measureMedia } from "./media.ts";

test("a recording of days has its picture and its sound, however much ffprobe says of its frames", async () => {
  const folder = await testFolder();
  onTestFinished(folder.remove);
  const ffprobePath = join(folder.path, "ffprobe.sh");
  // 300 MB, in fewer lines than a real answer has.
  const frame = `packet|stream_index=0|pts_time=1.${"0".repeat(10_000)}|dts_time=1|duration_time=1|flags=K_`;
  const streams = "stream|index=0|codec_type=video|width=64|height=48\nstream|index=1|codec_type=audio";
  await writeFile(ffprobePath, `#!/bin/sh\nyes '${frame}' | head -n 30000\necho '${streams}'\n`);
  await chmod(ffprobePath, 0o755);
  const tools = new MediaTools({ ffmpegPath: "", ffprobePath, platform: "darwin", spawn: defaultSpawn });
  const measured = await measureMedia(tools, join(folder.path, "camera.webm"));
  expect(measured).toMatchObject({ hasAudio: true, picture: { width: 64, height: 48 } });
});
