import { execFile } from "node:child_process";
import { dirname } from "node:path";
import { pathToFileURL } from "node:url";

function run(program: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    execFile(program, args, (error) => (error ? reject(error) : resolve()));
  });
}

/** Hands a file or an address to the program that the desktop has for it. */
export async function openWithDesktop(target: string): Promise<void> {
  try {
    await run("xdg-open", [target]);
  } catch (error) {
    const missing = (error as NodeJS.ErrnoException).code === "ENOENT";
    throw new Error(
      missing ? "This desktop has no program to open files with." : `Nothing could open ${target}.`,
    );
  }
}

/** Shows the file selected in the file manager, or at least its folder. */
export async function revealFile(path: string): Promise<void> {
  // The call takes a list of files, in which a comma would begin the next one.
  const file = pathToFileURL(path).href.replaceAll(",", "%2C");
  const manager = "org.freedesktop.FileManager1";
  const call = ["--session", "--print-reply", `--dest=${manager}`, "/org/freedesktop/FileManager1"];
  try {
    await run("dbus-send", [...call, `${manager}.ShowItems`, `array:string:${file}`, "string:"]);
  } catch {
    await openWithDesktop(dirname(path));
  }
}
