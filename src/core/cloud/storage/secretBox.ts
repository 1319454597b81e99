import type { Keychain } from "#desktop/shell.ts";

/** Seals the addresses of upload sessions before they are written to disk: whoever knows one can write to it. */
export interface SecretBox {
  /** Null when the text cannot be sealed. */
  seal(text: string): Promise<string | null>;
  /** Null when it cannot be opened. */
  open(sealed: string): Promise<string | null>;
}

export function safeStorageSecretBox(keychain: Omit<Keychain, "backend">): SecretBox {
  const attempt = async (work: () => Promise<string>) => {
    try {
      return keychain.isAvailable() ? await work() : null;
    } catch {
      return null;
    }
  };
  return {
    seal: (text) => attempt(async () => (await keychain.encrypt(text)).toString("base64")),
    open: (sealed) => attempt(() => keychain.decrypt(Buffer.from(sealed, "base64"))),
  };
}
