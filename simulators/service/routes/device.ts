/*
 * Lets an application without a password form sign in through the web site. Starting makes a pair
 * of codes: the application polls with the long one, while the user types the short one into a
 * form. Both sides meet in one entry of a map in memory, where the form writes the decision and
 * the next poll reads it. The session opens at that poll, not at the approval.
 */
import { randomInt } from "node:crypto";
import type { FastifyReply } from "fastify";
import { z } from "zod";
import type { DeviceStartAnswer } from "#contract/service/account.ts";
import { type Account, randomId } from "../accounts.ts";
import { parse } from "../refusal.ts";
import type { Servers } from "../server.ts";
import type { Installation } from "../sessions.ts";
import { complaint, html, sendPage } from "../sitePage.ts";
import { installationOf, installationSchema, platformSchema } from "./auth.ts";

/** No vowels, so that a code spells no word. */
const CODE_LETTERS = "BCDFGHJKLMNPQRSTVWXZ";

/**
 * One sign-in under way. Without a decision it is still waiting; an account means approved by that
 * account.
 */
interface Code {
  userCode: string;
  installation: Installation;
  endsAt: number;
  earliestPollAt: number;
  decision?: Account | "denied";
}

const startSchema = installationSchema.extend({ platform: platformSchema });
const pollSchema = z.object({ device_code: z.string(), installation_id: z.string() });
/**
 * All fields are optional, because the page is opened with a code at most and the form handler
 * supplies its own defaults.
 */
const formSchema = z
  .object({ code: z.string(), email: z.string(), password: z.string(), decision: z.string() })
  .partial();

/** Signing in with a code that the user approves on the web site (RFC 8628). */
export function deviceRoutes({ api, site, state }: Servers): void {
  const { clock, deviceCodes: rules } = state;
  // Keyed by the device code. The form knows only the user code and has to search the values.
  const codes = new Map<string, Code>();

  api.post("/v1/auth/device/start", (request): DeviceStartAnswer => {
    const body = parse(startSchema, request.body);
    // The upper bound of randomInt is exclusive, so each index lies within the letters. Two groups
    // of four make a code such as BCDF-GHJK.
    const letters = () =>
      Array.from({ length: 4 }, () => CODE_LETTERS[randomInt(CODE_LETTERS.length)]).join("");
    const [deviceCode, userCode] = [randomId("dc", 24), `${letters()}-${letters()}`];
    codes.set(deviceCode, {
      userCode,
      installation: installationOf(body, body.platform),
      endsAt: clock.now() + rules.lifetimeSeconds * 1000,
      earliestPollAt: 0,
    });
    return {
      device_code: deviceCode,
      user_code: userCode,
      verification_uri: `${state.origins.site}/device`,
      verification_uri_complete: `${state.origins.site}/device?code=${userCode}`,
      expires_in: rules.lifetimeSeconds,
      interval: rules.intervalSeconds,
    };
  });

  api.post("/v1/auth/device/token", (request, reply) => {
    const { device_code, installation_id } = parse(pollSchema, request.body);
    // Here error is a plain string, unlike the nested object of the server's error handler. An
    // undefined interval drops out of the JSON.
    const refuse = (error: string, interval?: number) =>
      reply.status(400).send({ error, interval, request_id: request.id });
    const code = codes.get(device_code);
    // An unknown code and one started by another installation get the same answer.
    if (code?.installation.id !== installation_id) return refuse("invalid_grant");
    // Comes before the decision, so an approval that is not collected in time lapses too.
    if (code.endsAt <= clock.now()) return refuse("expired_token");
    if (code.decision === "denied") return refuse("access_denied");
    if (code.decision) {
      // An approval is good for one session: a further poll finds no code and gets invalid_grant.
      codes.delete(device_code);
      return state.sessions.open(code.decision, code.installation);
    }
    // The first poll passes, as earliestPollAt starts at 0. At an interval of 5 seconds, a poll 2
    // seconds after a pending answer is told slow_down with 10. It does not push the earliest time
    // back.
    if (clock.now() < code.earliestPollAt) return refuse("slow_down", rules.intervalSeconds * 2);
    // Half the interval is enough, as a slow network may delay one poll and not the next.
    code.earliestPollAt = clock.now() + rules.intervalSeconds * 500;
    return refuse("authorization_pending");
  });

  site.get("/device", (request, reply) => sendForm(reply, parse(formSchema, request.query).code));

  site.post("/device", (request, reply) => {
    const { code: typed = "", email = "", password, decision } = parse(formSchema, request.body);
    // Case and outer spaces are forgiven, but the hyphen must be typed.
    const code = [...codes.values()].find(({ userCode }) => userCode === typed.trim().toUpperCase());
    // A code that is already decided cannot be decided again.
    if (!code || code.decision || code.endsAt <= clock.now())
      return sendForm(
        reply.status(400),
        typed,
        "That code is not waiting for approval. Start sign-in again in the app.",
      );
    // Anything but "approve" declines, a missing value included, and this needs no password.
    if (decision !== "approve") {
      code.decision = "denied";
      return sendPage(reply, "Sign-in declined", html`<p>${code.installation.label} was not signed in.</p>`);
    }
    const account = state.accounts.byEmail(email);
    // The code stays undecided after a wrong password, so the user can try again until it ends.
    if (!account || account.password !== password)
      return sendForm(reply.status(401), typed, "Email or password is incorrect.");
    code.decision = account;
    return sendPage(
      reply,
      "You are signed in",
      html`<p>Go back to Velmora on ${code.installation.label}.</p>`,
    );
  });
}

const sendForm = (reply: FastifyReply, code = "", problem?: string) =>
  sendPage(
    reply,
    "Approve this computer",
    html`<p>Go on only if this is the code that Velmora shows you.</p>${complaint(problem)}
      <form method="post" action="/device">
        <label>Code <input name="code" value="${code}" required></label>
        <label>Email <input name="email" type="email" autocomplete="username" autofocus></label>
        <label>Password <input name="password" type="password" autocomplete="current-password"></label>
        <button name="decision" value="approve">Approve</button><button name="decision" value="deny">Deny</button>
      </form>`,
  );
