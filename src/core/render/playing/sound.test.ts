/*
 * Renders generated tones through real ffmpeg and checks the samples that come out. Each test
 * gives an edit plan to `hear`, which writes a four-second sound, places the plan on the output,
 * joins its runs, plays them through `playSound` and returns mono samples at 48 kHz, so an index
 * divided by the rate is a time in the output.
 */
import { expect, onTestFinished, test } from "vitest";
import type { EditSegment } from "#model/editing/editSegments.ts";
import { FilterGraph, WorkFiles } from "../programs/filterGraph.ts";
import { ffmpeg, ffmpegOutput, played, testFolder } from "../testing/testFootage.ts";
import { placeOnOutput } from "./pieces.ts";
import { playSound, runsOf } from "./sound.ts";

const SAMPLE_RATE = 48_000;

/** The samples, -1 to 1, of what an edit makes of four seconds of a sound. */
async function hear(sound: string, plan: EditSegment[], filters = ["anull"]): Promise<number[]> {
  const folder = await testFolder();
  // Registered before ffmpeg runs, so the folder also goes when a render fails.
  onTestFinished(folder.remove);
  const path = `${folder.path}/sound.wav`;
  await ffmpeg("-f", "lavfi", "-i", `aevalsrc='${sound}':s=${SAMPLE_RATE}:d=4`, path);
  const graph = new FilterGraph(new WorkFiles(folder.path));
  const media = { path, origin: 0, durationSeconds: 4, isLive: false, hasAudio: true };
  const stream = graph.chain(
    [playSound(graph, media, 0, runsOf(placeOnOutput(plan, 30).stretches))],
    filters,
  );
  const output = ["-map", `[${stream}]`, "-ac", "1", "-f", "s16le"];
  const heard = await ffmpegOutput(...(await graph.arguments()), ...output);
  return Array.from({ length: heard.length / 2 }, (_, index) => heard.readInt16LE(2 * index) / 32_768);
}

test.each<[string, EditSegment[]]>([
  ["a cut", [played(0.1, 1.0137), played(1.5, 2.3)]],
  ["a change of speed", [played(0.1, 1.0137, 2), played(1.0137, 2, 0.5), played(2, 3)]],
])("%s does not click", async (_, plan) => {
  // Two high-pass filters all but remove the 313 Hz tone, so what stays loud is the broad spectrum
  // of a jump.
  const high = await hear("0.5*sin(2*PI*313*t)", plan, ["highpass=f=2000", "highpass=f=2000"]);
  expect(high.findIndex((sample) => Math.abs(sample) > 0.01)).toBe(-1);
});

test("a voice is heard up to 2x, and fades into the silence of what plays faster", async () => {
  // On the output these last 1, 0.5, 0.5 and 0.2 seconds, which gives the bounds checked below.
  const plan = [played(0, 0.5, 0.5), played(0.5, 3, 5), played(3, 3.5), played(3.5, 4, 2.5)];
  const heard = await hear("0.5*sin(2*PI*313*t)", plan, ["highpass=f=2000", "highpass=f=2000"]);
  expect(heard.findIndex((sample) => Math.abs(sample) > 0.01)).toBe(-1);
  const loudness = await hear("0.5*sin(2*PI*313*t)", plan);
  const isHeard = (from: number, to: number) =>
    loudness.slice(from * SAMPLE_RATE, to * SAMPLE_RATE).some((sample) => sample !== 0);
  expect([isHeard(0, 1), isHeard(1, 1.5), isHeard(1.5, 2), isHeard(2, 2.2)]).toEqual([
    true,
    false,
    true,
    false,
  ]);
  // With no stretch slow enough to be heard, `playSound` returns silence without opening the
  // recording.
  expect(Math.max(...(await hear("0.5", [played(0, 4, 8)])))).toBe(0);
});

test("where nothing is cut the sound runs on as it was recorded", async () => {
  const whole = await hear("0.5*sin(2*PI*313*t)", [played(0.1, 2)]);
  // `runsOf` joins both halves into one stretch, so no fade falls at 1.0137.
  const split = await hear("0.5*sin(2*PI*313*t)", [played(0.1, 1.0137), played(1.0137, 2)]);
  expect(split).toEqual(whole);
});

test.each([0.25, 0.5, 1, 2])("at %fx a beep does not begin before it is seen", async (speed) => {
  const heard = await hear("0.5*sin(2*PI*1000*t)*between(t,1.013,1.3)", [played(0.5, 2, speed)]);
  // If nothing is heard, the index -1 gives a time just below zero, which fails the lower bound.
  const begins = heard.findIndex((sample) => Math.abs(sample) > 0.05) / SAMPLE_RATE;
  // The beep is due 0.513 / speed seconds in, such as 2.052 at 0.25x. The tolerance is slightly
  // more than one tempo window, 2048 / 48000 or about 0.043 seconds.
  expect(begins - (1.013 - 0.5) / speed).toBeGreaterThan(-0.045);
  expect(begins - (1.013 - 0.5) / speed).toBeLessThan(0.045);
});
