import { TUTORIAL_IDS } from "#model/guides.ts";
import { ask } from "./bridge.ts";
import type { DrivenWindow } from "./drivenWindow.ts";

/** Goes past the welcome and every tour: without an account, and for these accounts. */
export async function skipGuides(page: DrivenWindow, ...accounts: { id: string }[]): Promise<void> {
  const skipped = Object.fromEntries(
    TUTORIAL_IDS.map((id) => [id, { status: "skipped", step: "start" } as const]),
  );
  const keys = ["local-device", ...accounts.map(({ id }) => id)];
  const tutorials = Object.fromEntries(keys.map((key) => [key, skipped]));
  await ask(page, "updateSettings", { guides: { welcomeCompleted: true, tutorials } });
}
