import type { CommandContext, Commands } from "./commands.ts";

export const cloudCommands = ({ graph: { state } }: CommandContext) =>
  ({
    "account.cloud.enable": async (choices) => ({
      type: "state",
      account: await state.enableCloudSync(choices),
    }),
    "account.cloud.disable": async () => ({ type: "state", account: await state.disableCloudSync() }),
    "account.cloud.preferences": async (choices) => ({
      type: "state",
      account: await state.updateCloudConsent(choices),
    }),
  }) satisfies Partial<Commands>;
