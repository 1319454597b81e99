/*
 * Has the availability query fail and checks that `isAvailable` throws its error.
 */
import { safeStorage } from "electron";
import { expect, test, vi } from "vitest";
import { ElectronKeychain } from "./electronKeychain.ts";

vi.mock("electron", () => ({ safeStorage: { isAsyncEncryptionAvailable: vi.fn() } }));

test("a keychain that could not be asked says why", async () => {
  vi.mocked(safeStorage.isAsyncEncryptionAvailable).mockRejectedValue(new Error("locked"));
  const keychain = new ElectronKeychain();
  keychain.open();
  // Resolves although the query was rejected, as `open` handles that rejection itself.
  await keychain.opened;
  expect(keychain.isAvailable).toThrow("locked");
});
