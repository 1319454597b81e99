import { createHash } from "node:crypto";
import { open } from "node:fs/promises";

export const SHA256_HEX = /^[0-9a-f]{64}$/;

const PIECE_BYTES = 1024 * 1024;

/** The SHA-256 of a file of any size; `onPiece` hears the length of each piece that was read. */
export async function checksumOfFile(
  path: string,
  signal?: AbortSignal,
  onPiece?: (bytes: number) => void,
): Promise<{ sha256: string; bytes: number }> {
  const hash = createHash("sha256");
  const file = await open(path, "r");
  try {
    // One buffer is filled while the other is hashed.
    let spare: Buffer = Buffer.allocUnsafe(PIECE_BYTES);
    let reading = file.read(Buffer.allocUnsafe(PIECE_BYTES));
    for (let bytes = 0; ; ) {
      const { buffer, bytesRead } = await reading;
      signal?.throwIfAborted();
      if (bytesRead === 0) return { sha256: hash.digest("hex"), bytes };
      reading = file.read(spare) as typeof reading;
      hash.update(buffer.subarray(0, bytesRead));
      spare = buffer;
      bytes += bytesRead;
      onPiece?.(bytesRead);
    }
  } finally {
    await file.close();
  }
}
