import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

const BLOCK = Buffer.alloc(4096);

/** A disk of its own, which is really full when it is full. Only the administrator of a Linux computer can make one. */
export class SmallDisk {
  static readonly canBeMade = process.platform === "linux" && process.getuid?.() === 0;
  readonly folder = mkdtempSync(join(tmpdir(), "velmora-disk-"));
  private readonly ballast = join(this.folder, "ballast");
  private readonly content = join(this.folder, "Velmora");
  private readonly away = join(this.folder, "away");

  constructor(kilobytes: number) {
    execFileSync("mount", ["-t", "tmpfs", "-o", `size=${kilobytes}k`, "tmpfs", this.folder]);
  }

  fill(): void {
    mkdirSync(this.ballast, { recursive: true });
    for (let block = 0; ; block++)
      try {
        writeFileSync(join(this.ballast, String(block)), BLOCK);
      } catch {
        return;
      }
  }

  makeRoom(): void {
    rmSync(this.ballast, { recursive: true, force: true });
  }

  pull(): void {
    renameSync(this.content, this.away);
    // With a file in the folder's place nothing can be written there.
    writeFileSync(this.content, "");
  }

  plugIn(): void {
    rmSync(this.content);
    renameSync(this.away, this.content);
  }

  remove(): void {
    execFileSync("umount", ["--lazy", this.folder]);
    rmSync(this.folder, { recursive: true });
  }
}
