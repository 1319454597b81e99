import { execFile } from "node:child_process";
import { randomBytes } from "node:crypto";
import { KEY_BYTES } from "../common/keyedKeychain.ts";

const ATTRIBUTES = ["application", "velmora", "purpose", "encryption-key"];

function secretTool(args: string[], input = ""): Promise<string> {
  return new Promise((resolve, reject) => {
    const tool = execFile("secret-tool", args, (error, output, complaint) => {
      // For a secret that it does not know, the tool ends with 1 and writes nothing.
      if (error && (complaint || error.code !== 1)) reject(error);
      else resolve(output);
    });
    tool.stdin?.on("error", () => {});
    tool.stdin?.end(input);
  });
}

/** The key that the desktop's secret store keeps for the user. There is none as long as the store is locked. */
export async function readStoredKey(): Promise<Buffer | undefined> {
  if (!process.env.DBUS_SESSION_BUS_ADDRESS) return undefined;
  const stored = () => secretTool(["lookup", ...ATTRIBUTES]);
  if (!(await stored())) {
    // A locked store lists the key without giving it; a new one would make everything sealed so far unreadable.
    if (await secretTool(["search", ...ATTRIBUTES])) return undefined;
    await secretTool(["store", "--label=Velmora", ...ATTRIBUTES], randomBytes(KEY_BYTES).toString("hex"));
  }
  return Buffer.from((await stored()).trim(), "hex");
}
