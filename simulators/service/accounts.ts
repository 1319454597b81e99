import { randomBytes } from "node:crypto";
import type { SocialPlatform } from "#contract/account/profile.ts";
import type { Me } from "#contract/service/account.ts";
import type { ServiceClock } from "./clock.ts";

export type Account = Me["account"] & {
  password: string;
  created_at: string;
  last_login_at: string | null;
  cloud_sync_enabled: boolean;
  cloud_rendering_enabled: boolean;
  retention_ends_at: string | null;
  profile: Profile;
};

export interface Profile {
  display_name: string;
  bio: string;
  theme: { accent: string };
  links: { title: string; url: string }[];
  socials: Partial<Record<SocialPlatform, string>>;
  avatar?: { id: string; contentType: string; bytes: Buffer };
  updated_at: string;
}

/** A random id or secret, whose prefix says what it is. */
export const randomId = (prefix: string, bytes = 12): string =>
  `${prefix}_${randomBytes(bytes).toString("hex")}`;

export const avatarUrl = ({ profile: { avatar } }: Account, siteOrigin: string): string | null =>
  avatar ? `${siteOrigin}/avatars/${avatar.id}` : null;

export class Accounts {
  readonly all: Account[] = [];

  constructor(private readonly clock: ServiceClock) {}

  /** A complete, active account with a random password, unless the facts say otherwise. */
  add(name: string, facts: Partial<Account> = {}): Account {
    const now = this.clock.iso();
    const account: Account = {
      id: randomId("acct"),
      email: `${name.toLowerCase()}@example.com`,
      email_verified: true,
      developer: false,
      username: name.toLowerCase(),
      first_name: name,
      last_name: null,
      status: "active",
      password: randomId("pw", 5),
      created_at: now,
      last_login_at: null,
      cloud_sync_enabled: false,
      cloud_rendering_enabled: false,
      retention_ends_at: null,
      profile: {
        display_name: name,
        bio: "",
        theme: { accent: "#ff453a" },
        links: [],
        socials: {},
        updated_at: now,
      },
      ...facts,
    };
    this.all.push(account);
    return account;
  }

  byId(id: string): Account | undefined {
    return this.all.find((account) => account.id === id);
  }

  byEmail(email: string): Account | undefined {
    return this.all.find((account) => account.email === email.trim().toLowerCase());
  }

  byHandle(handle: string): Account | undefined {
    return this.all.find((account) => account.username?.toLowerCase() === handle.toLowerCase());
  }
}
