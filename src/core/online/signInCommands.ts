/*
 * Maps the account commands to calls on a shared session and state, with the account in an answer
 * read after the session step is done. A completed sign-in is followed by `refresh`, while the
 * other commands read the account with `hydrate`.
 */
import { accountError } from "#core/account/index.ts";
import { withTimeLimit } from "#core/common/index.ts";
import type { CommandContext, Commands } from "./commands.ts";

const PATIENCE_MS = 5000;

export function signInCommands({ graph }: CommandContext) {
  const { session, state } = graph;
  return {
    "account.get-state": async () => ({ type: "state", account: await state.hydrate() }),

    async "account.sign-in.password"({ email, password }) {
      await session.signInWithPassword(email, password);
      return { type: "state", account: await state.refresh() };
    },

    async "account.sign-in.start"() {
      return { type: "sign-in", prompt: await session.startSignIn(), account: await state.hydrate() };
    },

    async "account.sign-in.poll"() {
      const status = await session.pollSignIn();
      return {
        type: "sign-in-poll",
        status,
        account: await (status === "approved" ? state.refresh() : state.hydrate()),
      };
    },

    async "account.sign-in.cancel"() {
      session.cancelSignIn();
      return { type: "state", account: await state.hydrate() };
    },

    async "account.sign-in.open-browser"() {
      const host = await session.reopenSignIn();
      if (host) return { type: "opened", target: "sign-in", host };
      return { type: "error", error: accountError("sign_in_not_active"), account: await state.hydrate() };
    },

    async "account.logout"() {
      // What the service has yet to hear goes first: once signed out, nobody could tell it.
      const tell = () => Promise.allSettled([graph.cloud.takeDownPosts(), state.tellOff()]);
      // The telling is handed over as a callback, so its two requests start only when `signOut`
      // calls it. They share one limit of 5000 ms, and the catch turns a rejection into a normal
      // end so that it does not reach `signOut`.
      await state.signOut(() => withTimeLimit(tell(), PATIENCE_MS, "").catch(() => {}));
      return { type: "state", account: await state.hydrate() };
    },
  } satisfies Partial<Commands>;
}
