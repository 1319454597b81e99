import { expect, onTestFinished, test, vi } from "vitest";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";
import { autoEditRequests } from "./autoEditRequests.ts";

const options = { targetSeconds: 30, maxSpeed: 16, keepEventsRealTime: true, slowNearLevels: true } as const;

test.each([
  ["asks for the prices of the time that the joined recording shows", "ES1!", ["14:29:45", "14:30:45"]],
  ["asks for no prices without a ticker", "UNKNOWN", undefined],
])("%s", async (_, symbol, window) => {
  const folder = temporaryFolder(onTestFinished);
  const getMarketBars = vi.fn();
  const markers = [{ id: "entry", type: "entry", label: "Entry", offsetSeconds: 15 } as const];
  const { autoEdit } = autoEditRequests(
    {
      clips: { current: (id: string) => rawClip({ id, symbol, markers, rawPath: "/joined.mp4" }) },
      vault: { directoryFor: () => folder },
      account: {
        session: { currentStatus: "active" },
        api: { call: (ask: (client: object) => unknown) => ask({ getMarketBars }) },
      },
    } as unknown as Services,
    { send: () => {} } as unknown as PageEvents,
  );
  expect(await autoEdit("clip", options)).toMatchObject({ source: "timing" });
  const asked = getMarketBars.mock.calls[0]?.[0];
  expect(asked && [asked.from, asked.to].map((time: string) => time.slice(11, 19))).toEqual(window);
});
