/*
 * Keeps one record in installation.json and compares its label with the one made from the current
 * hostname and platform. A match returns the stored record untouched, a different label is written
 * back around the same id, and a missing, unreadable or invalid file leads to a new id. Read and
 * write failures are logged rather than thrown.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { z } from "zod";
import {
  describeError,
  isoNow,
  type Logger,
  parseJson,
  quarantineFile,
  readFileOrNull,
  systemClock,
  writeFileAtomic,
} from "#core/common/index.ts";

const MAX_LABEL_LENGTH = 120;
const READABLE_BY_ALL = 0o644;
const PLATFORM_NAMES = { darwin: "macOS", win32: "Windows", linux: "Linux" };

const installationSchema = z.object({
  version: z.literal(1),
  id: z.uuid(),
  label: z.string().min(1).max(MAX_LABEL_LENGTH),
  platform: z.enum(["darwin", "win32", "linux"]),
  created_at: z.string(),
});
export type Installation = z.infer<typeof installationSchema>;

/** How the service knows this installation: an id made once, and a label that follows the computer's name. Never fails. */
export async function loadInstallation(
  directory: string,
  computer: { hostname: string; platform: string },
  logger: Logger,
): Promise<Installation> {
  const path = join(directory, "installation.json");
  // A platform outside the three counts as linux, so freebsd still gets a record that passes the
  // schema.
  const platform = installationSchema.shape.platform.catch("linux").parse(computer.platform);
  const label = installationLabel(computer.hostname, platform);
  const stored = await readInstallation(path, logger);
  if (stored?.label === label) return stored;
  const installation: Installation = stored
    ? { ...stored, label }
    : { version: 1, id: randomUUID(), label, platform, created_at: isoNow(systemClock) };
  // The record is returned even when it could not be written; if none was stored before, the next
  // launch then makes another id.
  await writeFileAtomic(path, `${JSON.stringify(installation, null, 2)}\n`, READABLE_BY_ALL).catch((error) =>
    logger.warn("installation_write_failed", { error: describeError(error) }),
  );
  return installation;
}

async function readInstallation(path: string, logger: Logger): Promise<Installation | undefined> {
  const bytes = await readFileOrNull(path).catch((error) =>
    logger.warn("installation_read_failed", { error: describeError(error) }),
  );
  if (!bytes) return undefined;
  const { data } = installationSchema.safeParse(parseJson(bytes));
  if (!data)
    logger.warn("installation_file_corrupt", {
      quarantined: (await quarantineFile(path, systemClock)) !== null,
    });
  return data;
}

function installationLabel(hostname: string, platform: Installation["platform"]): string {
  const label = `${hostname.replace(/\.local$/i, "").trim() || "This computer"} (${PLATFORM_NAMES[platform]})`;
  // 130 letters plus " (Linux)" make 138 characters, so 117 and three dots remain. A label over
  // 120 would fail the schema at the next read and cost the id.
  return label.length > MAX_LABEL_LENGTH ? `${label.slice(0, MAX_LABEL_LENGTH - 3)}...` : label;
}
