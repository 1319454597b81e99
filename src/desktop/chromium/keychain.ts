import { execFile } from "node:child_process";
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import type { Keychain } from "../shell.ts";

const ATTRIBUTES = ["application", "velmora", "purpose", "encryption-key"];
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
/** Long enough that a slow store, or one that asks to be unlocked, does not sign the user out. */
const PATIENCE_MS = 30_000;

function secretTool(args: string[], input = ""): Promise<string> {
  return new Promise((resolve, reject) => {
    const tool = execFile("secret-tool", args, (error, output, complaint) => {
      // An unknown secret is no complaint.
      if (error && (complaint || error.code !== 1)) reject(error);
      else resolve(output);
    });
    tool.stdin?.on("error", () => {});
    tool.stdin?.end(input);
  });
}

/**
 * Encrypts with a key that the desktop's secret store keeps for the user. Without such a store, or as long as it is
 * locked, there is no encryption.
 */
export class SecretStoreKeychain implements Keychain {
  opened?: Promise<void>;
  private key?: Buffer;

  open(): void {
    if (!process.env.DBUS_SESSION_BUS_ADDRESS) return;
    const read = this.readKey().catch(() => {});
    this.opened = Promise.race([read, new Promise<void>((late) => setTimeout(late, PATIENCE_MS).unref())]);
  }

  private async readKey(): Promise<void> {
    const stored = () => secretTool(["lookup", ...ATTRIBUTES]);
    if (!(await stored())) {
      // A locked store lists the key without giving it; a new one would make everything sealed so far unreadable.
      if (await secretTool(["search", ...ATTRIBUTES])) return;
      await secretTool(["store", "--label=Velmora", ...ATTRIBUTES], randomBytes(KEY_BYTES).toString("hex"));
    }
    const key = Buffer.from((await stored()).trim(), "hex");
    if (key.length === KEY_BYTES) this.key = key;
  }

  isAvailable(): boolean {
    return this.key !== undefined;
  }

  backend(): string {
    return this.key ? "gnome_libsecret" : "unknown";
  }

  async encrypt(text: string): Promise<Buffer> {
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv("aes-256-gcm", this.requireKey(), nonce);
    const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    return Buffer.concat([nonce, cipher.getAuthTag(), sealed]);
  }

  async decrypt(data: Buffer): Promise<string> {
    const decipher = createDecipheriv("aes-256-gcm", this.requireKey(), data.subarray(0, NONCE_BYTES), {
      authTagLength: TAG_BYTES,
    });
    decipher.setAuthTag(data.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
    const text = [decipher.update(data.subarray(NONCE_BYTES + TAG_BYTES)), decipher.final()];
    return Buffer.concat(text).toString("utf8");
  }

  private requireKey(): Buffer {
    if (!this.key) throw new Error("This desktop offers no secret store.");
    return this.key;
  }
}
