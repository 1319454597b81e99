import { randomUUID } from "node:crypto";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, vi } from "vitest";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { createChromiumShell } from "#desktop/chromium/index.ts";
import type { SegmentRef } from "#model/clip.ts";
import { RenderService, type RenderServiceOptions } from "../renderService.ts";
import { recordFootage } from "./testFootage.ts";

/** For the tests of one file: a folder that holds a recording, and render services that work in it. */
export function testRecording() {
  const folder = join(tmpdir(), `velmora-test-${randomUUID()}`);
  const at = (...parts: string[]) => join(folder, ...parts);
  const footage: SegmentRef[] = [];
  let shell: RenderServiceOptions["shell"];
  beforeAll(async () => {
    footage.push(...(await recordFootage(at("recording"))));
  });
  afterAll(() => removeFolder(folder));
  const service = (options: RenderServiceOptions = {}) =>
    new RenderService({ tempRoot: at("temp"), thumbnailRoot: at("stills"), ...options });
  /** Like `service`, on a desktop whose browser draws coloured emoji. */
  const serviceWithBrowser = (options: RenderServiceOptions = {}) => {
    vi.stubEnv("VELMORA_HOME", at("home"));
    const page = { pageFolder: at("page"), headless: true };
    shell ??= createChromiumShell({ name: "Velmora", version: "1", packaged: false, ...page });
    return service({ shell, ...options });
  };
  return { at, footage, service, serviceWithBrowser };
}
