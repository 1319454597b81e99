import type { Shell } from "#desktop/shell.ts";

/** A desktop without windows, whose keychain hides nothing. */
export const standInShell = (folder: Shell["folder"], more: Partial<Shell> = {}): Shell =>
  ({
    info: { platform: "linux", systemVersion: "", packaged: false, version: "9.0.0" },
    folder,
    keychain: {
      isAvailable: () => true,
      backend: () => "gnome_libsecret",
      encrypt: async (text: string) => Buffer.from(text),
      decrypt: async (bytes: Buffer) => bytes.toString(),
    },
    whenReady: async () => {},
    session: () => ({ setPermissionRule() {} }),
    setAppUserModelId() {},
    handleMediaScheme() {},
    ...more,
  }) as unknown as Shell;
