import axe from "axe-core";

/**
 * The welcome's motion button and the picture of a saved layout are left out: their names say what they do, and not the
 * words that stand on them.
 */
const RUN = `(async () => {
  const finite = document.getAnimations().filter(({ effect }) => effect.getComputedTiming().endTime < 2000);
  await Promise.race([Promise.allSettled(finite.map(({ finished }) => finished)), new Promise((done) => setTimeout(done, 2000))]);
  // What fades in and out without end is judged in the middle of its round.
  const endless = document.getAnimations().filter(({ effect, playState }) => playState === "running" && effect.getComputedTiming().endTime === Infinity);
  for (const animation of endless) Object.assign(animation, { playbackRate: 0, currentTime: animation.effect.getComputedTiming().duration / 2 });
  const { violations } = await axe.run({ exclude: [".welcome-pause", ".saved-layout > button"] }, { preload: false, resultTypes: ["violations"], rules: { "label-content-name-mismatch": { enabled: true } } });
  for (const animation of endless) animation.playbackRate = 1;
  return violations
    .filter(({ impact }) => impact === "serious" || impact === "critical")
    .flatMap(({ id, nodes }) => nodes.map((node) => id + " at " + node.target + ": " + node.failureSummary));
})()`;

/**
 * What axe-core finds serious or critical in all that a driven window or a stubbed page shows now:
 *
 *     expect(await accessibilityFaults(window)).toEqual([]);
 */
export async function accessibilityFaults(page: {
  evaluate(script: string): Promise<unknown>;
}): Promise<string[]> {
  if (!(await page.evaluate("'axe' in window"))) await page.evaluate(`${axe.source}; undefined`);
  return (await page.evaluate(RUN)) as string[];
}
