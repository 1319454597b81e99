import { safeStorage } from "electron";
import type { Keychain } from "../shell.ts";

/** Unavailable until it has been opened, which needs a ready application. */
export class ElectronKeychain implements Keychain {
  opened?: Promise<void>;
  private available = false;

  open(): void {
    this.opened = this.ask();
  }

  private async ask(): Promise<void> {
    this.available = await safeStorage.isAsyncEncryptionAvailable().catch(() => false);
  }

  isAvailable = () => this.available;
  backend = () => (process.platform === "linux" ? safeStorage.getSelectedStorageBackend() : "system");
  encrypt = (text: string) => safeStorage.encryptStringAsync(text);
  decrypt = async (data: Buffer) => (await safeStorage.decryptStringAsync(data)).result;
}
