import type { RuntimeEnvironment } from "#core/account/index.ts";
import { describeError, type Logger } from "#core/common/index.ts";
import type { Shell } from "#desktop/shell.ts";
import { isRecord } from "#model/isRecord.ts";

/** What another start of the program wants of the one that runs. */
export type SecondInstanceIntent =
  { kind: "focus" } | { kind: "environment-conflict"; requested: RuntimeEnvironment };

export function secondInstanceIntent(running: RuntimeEnvironment, handedOver: unknown): SecondInstanceIntent {
  const requested = isRecord(handedOver) ? handedOver.environment : undefined;
  if ((requested !== "development" && requested !== "production") || requested === running)
    return { kind: "focus" };
  return { kind: "environment-conflict", requested };
}

export function explainEnvironmentConflict(
  shell: Pick<Shell, "showMessageBox">,
  running: RuntimeEnvironment,
  requested: RuntimeEnvironment,
  logger: Logger,
): void {
  const howToStart =
    requested === "production"
      ? "start it with VELMORA_APP_ENV=production or open the installed app."
      : "start it again from the development folder.";
  shell
    .showMessageBox({
      type: "info",
      title: "Velmora is already running",
      message: `Velmora is running in ${running} mode.`,
      detail: `You requested ${requested} mode. To switch, finish any recording, quit the existing Velmora app, then ${howToStart}`,
      buttons: ["OK"],
      defaultId: 0,
      noLink: true,
    })
    .catch((error) => logger.error("environment_switch_notice_failed", { error: describeError(error) }));
}
