import type { AccountCommand } from "#contract/account/commands.ts";
import type { AccountSection } from "#contract/account/section.ts";
import type { AccountApi, DesktopApi, RequestKey } from "#contract/desktopApi.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { Account } from "#simulators/service/index.ts";
import type { DrivenWindow } from "./drivenWindow.ts";

/** One request through the page's own bridge. */
export const ask = <K extends RequestKey>(
  page: DrivenWindow,
  request: K,
  ...args: Parameters<DesktopApi[K]>
): Promise<Awaited<ReturnType<DesktopApi[K]>>> =>
  page.evaluate(`velmora.${request}(...${JSON.stringify(args)})`);

/** The library with its long lists. */
export const wholeClips = async (page: DrivenWindow): Promise<ClipRecord[]> =>
  Promise.all((await ask(page, "bootstrap")).clips.map(({ id }) => ask(page, "readClip", id)));

/** One account command through the page's own bridge. */
export const command = (page: DrivenWindow, asked: AccountCommand): ReturnType<AccountApi["command"]> =>
  page.evaluate(`velmoraAccount.command(${JSON.stringify(asked)})`);

/** As `command`, for one that is to be answered with the account's section. */
export async function sectionAfter(
  page: DrivenWindow,
  asked: AccountCommand = { type: "account.get-state" },
): Promise<AccountSection> {
  const result = await command(page, asked);
  if (result.type !== "state") throw new Error(`${asked.type} was answered with ${JSON.stringify(result)}`);
  return result.account;
}

/**
 * Signs an application in that was started beside the service:
 *
 *     const service = await startService();
 *     const application = await startApplication({ environment: service.environment });
 *     const page = await application.window("Velmora");
 *     await signIn(page, service.trader);
 */
export const signIn = (page: DrivenWindow, { email, password }: Account): Promise<AccountSection> =>
  sectionAfter(page, { type: "account.sign-in.password", email, password });
