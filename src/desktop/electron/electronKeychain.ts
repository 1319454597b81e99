/*
 * Encrypts and decrypts text with Electron's `safeStorage`. `open` asks once whether that is
 * possible and replaces `isAvailable` by a function that returns the answer or throws the failure,
 * so its answer counts only after `opened` has resolved.
 */
import { safeStorage } from "electron";
import type { Keychain } from "../shell.ts";

/** Unavailable until it has been opened, which needs a ready application. */
export class ElectronKeychain implements Keychain {
  opened?: Promise<void>;
  isAvailable = () => false;

  open(): void {
    this.opened = safeStorage.isAsyncEncryptionAvailable().then(
      (available) => {
        this.isAvailable = () => available;
      },
      (error) => {
        this.isAvailable = () => {
          throw error;
        };
      },
    );
  }

  backend = () => (process.platform === "linux" ? safeStorage.getSelectedStorageBackend() : "system");
  encrypt = (text: string) => safeStorage.encryptStringAsync(text);
  decrypt = async (data: Buffer) => (await safeStorage.decryptStringAsync(data)).result;
}
