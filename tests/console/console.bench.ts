import { openConsole } from "../driver/staffConsole.ts";

const EVENTS_A_SECOND = 200;
const FRAMES = 300;

export const figures = {
  /** The work of the page's thread for a frame while 200 events a second push through a full list, beside half a frame's time. */
  async "console-live"() {
    const { page, press, publish, close } = await openConsole();
    await press("Live activity", "tab");
    await page.waitFor("the feed", "document.querySelector('.console .vl-badge--success')?.textContent");
    publish(2_100);
    await page.waitForText("2,000 held");
    const start = performance.now();
    let sent = 0;
    const stream = setInterval(() => {
      const due = Math.floor(((performance.now() - start) / 1000) * EVENTS_A_SECOND);
      publish(due - sent);
      sent = due;
    }, 5);
    try {
      const before = await page.workMs();
      await page.evaluate(async (frames: number) => {
        for (let frame = 0; frame < frames; frame++) await new Promise(requestAnimationFrame);
      }, FRAMES);
      return { value: ((await page.workMs()) - before) / FRAMES, unit: "ms", baseline: 8 };
    } finally {
      clearInterval(stream);
      await close();
    }
  },
};
