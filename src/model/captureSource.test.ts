import { expect, test } from "vitest";
import { findSavedSource } from "./captureSource.ts";
import type { SelectedSource } from "./settings.ts";

const chart: SelectedSource = {
  id: "window:7",
  kind: "window",
  name: "ES1! 6000.25 ▲ +0.31%",
  appName: "TradingView",
  processId: 100,
};
const display: SelectedSource = { id: "screen:1", kind: "screen", name: "DP-1" };
const restarted = { ...chart, id: "window:9", processId: 200, name: "ES1! 5980 ▼ −0.1%" };

test.each<[string, SelectedSource, SelectedSource[], string | undefined]>([
  ["the same window, which shows another chart", chart, [{ ...chart, name: "NQ1!" }], "window:7"],
  [
    "the program was started anew",
    chart,
    [{ ...restarted, id: "window:8", name: "Login" }, restarted],
    "window:9",
  ],
  ["another program has the number", chart, [{ ...chart, appName: "Chat", processId: 200 }], undefined],
  [
    "the number is that of the program's other window",
    chart,
    [{ ...restarted, id: "window:7", name: "Login" }],
    undefined,
  ],
  ["two windows could be it", chart, [restarted, { ...restarted, id: "window:8" }], undefined],
  ["its process was not saved", { ...chart, processId: undefined }, [restarted], "window:9"],
  ["a display has another number", display, [{ ...display, id: "screen:2" }], "screen:2"],
  ["another display has the number", display, [{ ...display, name: "DP-2" }], undefined],
])("the source of an earlier session when %s", (_, saved, sources, found) => {
  expect(findSavedSource(sources, saved)?.id).toBe(found);
});
