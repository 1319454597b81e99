import { expect, test } from "vitest";
import { type FootageEvent, type FootageStage, follow } from "./footageCourse.ts";

const CAME = "bring to clip";

test.each<[string, FootageEvent[], FootageStage, string[]]>([
  ["an undisturbed trade", ["trade closed", "delivered", "landed"], "landed", [CAME, "tell saved"]],
  [
    "a trade that closes while a lost helper's part is copied",
    ["part delivered", "trade closed", "landed", "delivered", "landed"],
    "landed",
    [CAME, CAME, "tell saved"],
  ],
  [
    "a trade of which the lost helper left nothing, and its clip has a part",
    ["part delivered", "landed", "trade closed", "abandoned", "landed"],
    "landed",
    [CAME, CAME, "tell saved"],
  ],
  [
    "a trade on a drive that is pulled and comes back",
    ["trade closed", "abandoned", "found empty", "abandoned", "delivered", "landed"],
    "landed",
    [CAME, "tell missing", CAME, "tell saved"],
  ],
  [
    "a trade that its helper refuses to finish, and hands over at the stop",
    ["trade closed", "refused", "delivered", "landed"],
    "landed",
    [CAME, "tell saved"],
  ],
])("%s ends as it should, and is told of once", (_, events, end, orders) => {
  let stage: FootageStage = "open";
  const given: string[] = [];
  for (const event of events) {
    const [next, order] = follow(stage, event);
    stage = next;
    if (order) given.push(order);
  }
  expect([stage, given]).toEqual([end, orders]);
});
