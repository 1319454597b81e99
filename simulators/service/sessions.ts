/*
 * Keeps sign-in sessions and their tokens in memory. Opening a session issues an access and a
 * refresh token; requests are matched to a session by the first, and the second is traded for a
 * new pair. Both maps point to the same session object, so setting its revoked flag ends its
 * tokens together. Times come from the service clock, not the system's.
 */
import type { FastifyRequest } from "fastify";
import type { TokenAnswer } from "#contract/service/account.ts";
import { type Account, randomId } from "./accounts.ts";
import type { ServiceClock } from "./clock.ts";
import { Refusal } from "./refusal.ts";

const ACCESS_SECONDS = 15 * 60;
const REFRESH_SECONDS = 90 * 24 * 60 * 60;

export interface Installation {
  id: string;
  label: string;
  platform: string;
  app_version: string;
}

/** One sign-in of one installation. It stays the same while its tokens are replaced. */
export interface Session {
  id: string;
  account: Account;
  installation: Installation;
  created_at: string;
  /**
   * Set once at sign-in. Rotating does not extend it, so after 90 days the user must sign in
   * again.
   */
  endsAt: number;
  revoked: boolean;
}

/** Hands out, rotates and checks tokens. */
export class Sessions {
  readonly all: Session[] = [];
  private readonly accessTokens = new Map<string, { session: Session; endsAt: number }>();
  /**
   * Used tokens stay in the map, as otherwise a second showing could not be told from an unknown
   * token.
   */
  private readonly refreshTokens = new Map<string, { session: Session; used: boolean }>();

  constructor(private readonly clock: ServiceClock) {}

  open(account: Account, installation: Installation): TokenAnswer {
    account.last_login_at = this.clock.iso();
    const session: Session = {
      id: randomId("ses"),
      account,
      installation,
      created_at: this.clock.iso(),
      endsAt: this.clock.now() + REFRESH_SECONDS * 1000,
      revoked: false,
    };
    this.all.push(session);
    return this.issue(session);
  }

  /** A refresh token is good once. Whoever shows it again may have stolen it, so its whole session ends. */
  rotate(refreshToken: string): TokenAnswer {
    const token = this.refreshTokens.get(refreshToken);
    // Comes before the check below, which then refuses this very request along with the session's
    // later ones.
    if (token?.used) token.session.revoked = true;
    if (!token || token.session.revoked) throw revoked();
    if (token.session.endsAt <= this.clock.now()) throw expired();
    // Marked only after the checks, and before the new pair is issued.
    token.used = true;
    return this.issue(token.session);
  }

  /** The session whose access token the request bears; any other request is refused. */
  of({ headers }: FastifyRequest): Session {
    const token = this.accessTokens.get(headers.authorization?.replace(/^Bearer /, "") ?? "");
    if (!token) throw new Refusal(401, "unauthenticated", "Sign in first.");
    const { session } = token;
    // A token also fails when the request names another installation, though the session itself
    // goes on. Revocation is checked before expiry, so a token that is both reports token_invalid.
    if (session.revoked || headers["x-velmora-installation-id"] !== session.installation.id) throw revoked();
    if (token.endsAt <= this.clock.now()) throw expired();
    return session;
  }

  revokeAll(account: Account): void {
    for (const session of this.all) if (session.account === account) session.revoked = true;
  }

  /**
   * Moves each access token's end into the past, so its next use reports token_expired. Refresh
   * tokens are untouched and can still be rotated.
   */
  expireAccessTokens(): void {
    for (const token of this.accessTokens.values()) token.endsAt = 0;
  }

  /** Every token ever handed out. */
  tokens(): string[] {
    return [...this.accessTokens.keys(), ...this.refreshTokens.keys()];
  }

  /**
   * Adds a pair without removing the previous one, so an older access token works until its own
   * end. The refresh time given is what is left of the session: 10 days after sign-in it is 80
   * days, or 6,912,000 seconds.
   */
  private issue(session: Session): TokenAnswer {
    const now = this.clock.now();
    const access_token = randomId("at", 24);
    const refresh_token = randomId("rt", 24);
    this.accessTokens.set(access_token, { session, endsAt: now + ACCESS_SECONDS * 1000 });
    this.refreshTokens.set(refresh_token, { session, used: false });
    return {
      client_type: "desktop",
      access_token,
      refresh_token,
      expires_in: ACCESS_SECONDS,
      refresh_expires_in: Math.floor((session.endsAt - now) / 1000),
      session_id: session.id,
    };
  }
}

const revoked = () => new Refusal(401, "token_invalid", "This sign-in was revoked.");
const expired = () => new Refusal(401, "token_expired", "This token has expired.");
