import { existsSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import {
  describeError,
  type Logger,
  parseJson,
  quarantineFile,
  readFileOrNull,
  removeFile,
  SerialQueue,
  systemClock,
  writeFileAtomic,
} from "#core/common/index.ts";
import type { Keychain } from "#desktop/shell.ts";

const MAGIC = Buffer.from("VLCRED1\n");
const WEAK_LINUX_BACKENDS = ["basic_text", "unknown"];

const storedCredentialsSchema = z.object({
  version: z.literal(1),
  refresh_token: z.string().min(1),
  access_token: z.string().min(1).nullable(),
  access_expires_at: z.string().nullable(),
  /** When the sign-in ends for good, however often it is renewed. */
  refresh_expires_at: z.string().nullable(),
  session_id: z.string().nullable(),
  /** Null until the service has said whose tokens these are. */
  account_id: z.string().nullable(),
  stored_at: z.string(),
});
export type StoredCredentials = z.infer<typeof storedCredentialsSchema>;

export type Persistence = { mode: "encrypted"; reason: null } | { mode: "session_only"; reason: string };

type Loaded =
  | { status: "signed_out" | "corrupt" }
  | { status: "unavailable"; reason: string }
  | { status: "loaded"; credentials: StoredCredentials };

/** Keeps the tokens across launches, sealed by the keychain. Without one it writes nothing. */
export class CredentialStore {
  private readonly path: string;
  private readonly lane = new SerialQueue();

  constructor(
    directory: string,
    private readonly keychain: Keychain,
    private readonly platform: string,
    private readonly logger: Logger,
    private readonly keychainReady?: Promise<void>,
  ) {
    this.path = join(directory, "credentials.bin");
  }

  persistence(): Persistence {
    const reason = this.whyNotKept();
    return reason ? { mode: "session_only", reason } : { mode: "encrypted", reason: null };
  }

  /** Never fails: a file that cannot be used is moved aside. */
  async load(): Promise<Loaded> {
    if (existsSync(this.path)) await this.keychainReady;
    return this.lane.run(async () => {
      try {
        const bytes = await readFileOrNull(this.path).catch(failWith("could not be read"));
        if (!bytes) return { status: "signed_out" };
        const reason = this.whyNotKept();
        // The file stays for a launch at which the keychain works.
        if (reason) return { status: "unavailable", reason };
        return { status: "loaded", credentials: await this.unseal(bytes) };
      } catch (error) {
        const quarantined = (await quarantineFile(this.path, systemClock)) !== null;
        this.logger.warn("credentials_corrupt", { reason: describeError(error), quarantined });
        return { status: "corrupt" };
      }
    });
  }

  save(credentials: StoredCredentials): Promise<void> {
    return this.lane.run(async () => {
      await this.keychainReady;
      const reason = this.whyNotKept();
      if (reason) return this.logger.warn("credentials_not_persisted", { reason });
      const sealed = await this.keychain.encrypt(JSON.stringify(storedCredentialsSchema.parse(credentials)));
      await writeFileAtomic(this.path, Buffer.concat([MAGIC, sealed]));
    });
  }

  clear(): Promise<void> {
    return this.lane
      .run(() => removeFile(this.path))
      .catch((error) => this.logger.warn("credentials_clear_failed", { error: describeError(error) }));
  }

  /** Resolves when every write that was asked for so far has ended. */
  settled(): Promise<void> {
    return this.lane.run(async () => {});
  }

  private async unseal(bytes: Buffer): Promise<StoredCredentials> {
    if (!bytes.subarray(0, MAGIC.length).equals(MAGIC))
      throw new Error("The credential file does not carry the expected header.");
    const text = await this.keychain
      .decrypt(bytes.subarray(MAGIC.length))
      .catch(failWith("could not be decrypted"));
    const value = parseJson(text);
    if (value === undefined) throw new Error("The credential file did not decrypt to JSON.");
    const { data } = storedCredentialsSchema.safeParse(value);
    if (!data) throw new Error("The credential file has a shape this version does not understand.");
    return data;
  }

  private whyNotKept(): string | undefined {
    try {
      if (!this.keychain.isAvailable())
        return "This computer's keychain is unavailable, so Velmora keeps your sign-in only until you quit.";
    } catch (error) {
      return `The system keychain could not be queried: ${describeError(error)}`;
    }
    if (this.platform === "linux" && WEAK_LINUX_BACKENDS.includes(this.backend()))
      return "No system keyring is available, so Velmora keeps your sign-in only until you quit.";
    return undefined;
  }

  private backend(): string {
    try {
      return this.keychain.backend();
    } catch {
      return "unknown";
    }
  }
}

const failWith = (what: string) => (error: unknown) => {
  throw new Error(`The credential file ${what}: ${describeError(error)}`);
};
