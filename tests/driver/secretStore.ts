import { execFile, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { copyFileSync, mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { promisify } from "node:util";
import { test } from "vitest";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { ELECTRON } from "./electron.ts";
import { waitUntil } from "./waiting.ts";

/** A bus that starts no program by itself. */
const busConfiguration = (address: string) => `<busconfig>
  <type>session</type>
  <listen>${address}</listen>
  <policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy>
</busconfig>`;

interface SecretStore {
  environment: Record<string, string>;
  stop(): Promise<void>;
}

/** A key in a file, for Electron: the system's own secret store would ask the user. */
function writeKey(): SecretStore {
  const home = mkdtempSync(join(tmpdir(), "velmora-secrets-"));
  const path = join(home, "key");
  writeFileSync(path, randomBytes(32));
  return { environment: { VELMORA_KEYCHAIN: path }, stop: () => removeFolder(home) };
}

/**
 * A real, unlocked secret store on a message bus of its own. An application that is started with its `environment`
 * has a keychain, and so is still signed in after a restart.
 */
async function startSecretStore(): Promise<SecretStore> {
  const home = mkdtempSync(join(tmpdir(), "velmora-secrets-"));
  const environment = { DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(home, "bus")}` };
  const env = { PATH: process.env.PATH, HOME: home, XDG_RUNTIME_DIR: home, ...environment };
  const configuration = join(home, "bus.conf");
  writeFileSync(configuration, busConfiguration(environment.DBUS_SESSION_BUS_ADDRESS));

  const bus = spawn("dbus-daemon", [`--config-file=${configuration}`, "--nofork", "--print-address"], {
    env,
    stdio: ["ignore", "pipe", "ignore"],
  });
  await once(bus.stdout, "data");
  const keyring = spawn("gnome-keyring-daemon", ["--foreground", "--components=secrets", "--unlock"], {
    env,
    stdio: ["pipe", "ignore", "ignore"],
  });
  keyring.stdin.end("unlocked");
  const ended = Promise.all([once(bus, "close"), once(keyring, "close")]);

  // The application's key is there already, so that a busy machine does not make it late.
  const key = ["application", "velmora", "purpose", "encryption-key"];
  await waitUntil("the secret store", () => {
    const storing = promisify(execFile)("secret-tool", ["store", "--label=Velmora", ...key], {
      env,
      timeout: 10_000,
    });
    storing.child.stdin?.on("error", () => {}).end(randomBytes(32).toString("hex"));
    return storing;
  });

  return {
    environment,
    async stop() {
      keyring.kill();
      bus.kill();
      await ended;
      await removeFolder(home);
    },
  };
}

/** An application that is started with this environment has no secret store. */
export const NO_SECRET_STORE = { DBUS_SESSION_BUS_ADDRESS: "", VELMORA_KEYCHAIN: "" };

/** An application that is started with this `environment` gets no answer of the secret store until `open`. */
export function lockedSecretStore(
  home: string,
  { VELMORA_KEYCHAIN: key }: Record<string, string>,
): { environment: Record<string, string>; open(): void } {
  const folder = join(home, "locked");
  const opened = join(folder, "opened");
  const script = `#!/bin/sh
for _ in $(seq 300); do [ -e "${opened}" ] && break; sleep 0.2; done
PATH="${process.env.PATH}" exec secret-tool "$@"
`;
  mkdirSync(folder);
  if (key) return { environment: { VELMORA_KEYCHAIN: opened }, open: () => copyFileSync(key, opened) };
  writeFileSync(join(folder, "secret-tool"), script, { mode: 0o755 });
  return {
    environment: { PATH: `${folder}${delimiter}${process.env.PATH}` },
    open: () => writeFileSync(opened, ""),
  };
}

/** `keychain` is the environment of one secret store for all tests of a file. */
// biome-ignore lint/correctness/noEmptyPattern: the runner reads what a fixture needs from this pattern
export const testWithKeychain = test.extend("keychain", { scope: "file" }, async ({}, { onCleanup }) => {
  const { environment, stop } = await (ELECTRON ? writeKey() : startSecretStore());
  onCleanup(stop);
  return environment;
});
