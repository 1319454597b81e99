import type { JsonObject } from "#contract/helperProtocol.ts";
import type { Scenario } from "./scenario.ts";

export type HelperPlatform = "win32" | "darwin";

/** The windows and the screen that a trader's desktop would offer. */
export function listSources(scenario: Scenario, platform: HelperPlatform): JsonObject {
  const windows = platform === "win32";
  const frame = { width: scenario.width, height: scenario.height };
  const window = {
    ...frame,
    isCapturable: true,
    isOnScreen: true,
    displayId: 1,
    discovery: windows ? "win32-enumwindows" : "screencapturekit",
  };
  return {
    discovery: windows ? "win32" : "screencapturekit",
    screenPermission: scenario.screenPermission,
    sources: [
      {
        ...window,
        id: "window:4711",
        name: `${scenario.symbol} ${scenario.name} — TradingView`,
        appName: "TradingView",
        bundleId: windows ? undefined : "com.tradingview.tradingviewapp.desktop",
        x: 0,
        y: 40,
        isActive: true,
      },
      {
        ...frame,
        id: "screen:1",
        name: "Display 1",
        x: 0,
        y: 0,
        displayId: 1,
        isCapturable: true,
        discovery: windows ? "win32-enumdisplaymonitors" : "screencapturekit",
      },
    ],
  };
}
