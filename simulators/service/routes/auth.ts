/*
 * Opens, renews and ends sessions over HTTP, with the tokens themselves kept by the shared
 * sessions object. The installation schema and its converter are also used by sign-in with a
 * device code, so both ways describe a computer alike.
 */
import { z } from "zod";
import { assertActive } from "../records.ts";
import { parse, Refusal } from "../refusal.ts";
import type { Servers } from "../server.ts";
import type { Installation } from "../sessions.ts";

const MAX_WRONG_PASSWORDS = 5;
const ATTEMPT_WINDOW_MS = 60_000;

export const platformSchema = z.enum(["darwin", "win32", "linux"]);
export const installationSchema = z.object({
  installation_id: z.uuid(),
  installation_label: z.string().min(1).max(120),
  app_version: z.string().min(1),
});
export const installationOf = (body: z.infer<typeof installationSchema>, platform: string): Installation => ({
  id: body.installation_id,
  label: body.installation_label,
  platform,
  app_version: body.app_version,
});

const loginSchema = installationSchema.extend({
  email: z.string(),
  password: z.string(),
  client_platform: platformSchema,
});

/** Signing in with a password, renewing tokens, signing out. */
export function authRoutes({ api, state: { accounts, sessions, clock, keys } }: Servers): void {
  let wrongAttempts: { email: string; countsUntil: number }[] = [];

  api.post("/v1/auth/login", (request) => {
    const body = parse(loginSchema, request.body);
    // Lapsed attempts are dropped first, so the list holds just the last minute's failures.
    wrongAttempts = wrongAttempts.filter(({ countsUntil }) => countsUntil > clock.now());
    const wrong = wrongAttempts.filter(({ email }) => email === body.email);
    // Entries are in order of time, so the first is the next to lapse. With failures at 0, 10, 20,
    // 30 and 40 seconds, a try at 45 is told to wait 15. Even the right password is refused until
    // then.
    if (wrong.length >= MAX_WRONG_PASSWORDS)
      throw new Refusal(429, "rate_limited", "Too many attempts.", {
        retryAfterSeconds: (wrong[0]!.countsUntil - clock.now()) / 1000,
      });
    const account = accounts.byEmail(body.email);
    // An unknown address gives undefined here, which equals no string, so it gets the same answer
    // as a wrong password.
    if (account?.password !== body.password) {
      wrongAttempts.push({ email: body.email, countsUntil: clock.now() + ATTEMPT_WINDOW_MS });
      throw new Refusal(401, "unauthenticated", "No such address and password.");
    }
    assertActive(account);
    return sessions.open(account, installationOf(body, body.client_platform));
  });

  api.post("/v1/auth/refresh", (request) => {
    const { refresh_token } = parse(z.object({ refresh_token: z.string() }), request.body);
    const rotate = () => sessions.rotate(refresh_token);
    // Without the header, a resent request reaches rotate with a used token, and that revokes the
    // session.
    return request.headers["idempotency-key"] ? keys.once(undefined, request, rotate) : rotate();
  });

  api.post("/v1/auth/logout", (request, reply) => {
    // The flag stops the session's access and refresh tokens alike, as both are checked against
    // it.
    sessions.of(request).revoked = true;
    return reply.status(204).send();
  });
}
