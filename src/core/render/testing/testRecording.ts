import { randomUUID } from "node:crypto";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll } from "vitest";
import type { SegmentRef } from "#model/clip.ts";
import { RenderService, type RenderServiceOptions } from "../renderService.ts";
import { recordFootage } from "./testFootage.ts";

/** For the tests of one file: a folder that holds a recording, and render services that work in it. */
export function testRecording() {
  // Encoding takes many times longer on a busy machine.
  const folder = join(tmpdir(), `velmora-test-${randomUUID()}`);
  const at = (...parts: string[]) => join(folder, ...parts);
  const footage: SegmentRef[] = [];
  beforeAll(async () => {
    footage.push(...(await recordFootage(at("recording"))));
  });
  afterAll(() => rm(folder, { recursive: true, force: true }));
  const service = (options: RenderServiceOptions = {}) =>
    new RenderService({ tempRoot: at("temp"), thumbnailRoot: at("stills"), ...options });
  return { at, footage, service };
}
