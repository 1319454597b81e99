import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import type { Keychain } from "../shell.ts";

export const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
/** How long the store may take to answer. A slow one, or one that asks to be unlocked, must not sign the user out. */
const PATIENCE_MS = 30_000;

/** Encrypts by itself, with a key that is kept for the user elsewhere. Without that key there is no encryption. */
export class KeyedKeychain implements Keychain {
  opened?: Promise<void>;
  private key?: Buffer;

  constructor(private readonly readKey: () => Promise<Buffer | undefined>) {}

  open(): void {
    const read = this.readKey()
      .then((key) => {
        if (key?.length === KEY_BYTES) this.key = key;
      })
      .catch(() => {});
    this.opened = Promise.race([read, new Promise<void>((late) => setTimeout(late, PATIENCE_MS).unref())]);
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
