import { execFile } from "node:child_process";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";

/** A key of the Windows registry with all its subkeys, as the registry editor exports it. Fails if it is missing. */
export async function exportRegistryKey(key: string): Promise<Uint8Array> {
  // By its full path: Windows would look for a bare name in the working folder first.
  const program = join(process.env.SystemRoot ?? "C:\\Windows", "System32", "reg.exe");
  // The values may hold passwords, so they pass through a folder of their own.
  const folder = await mkdtemp(join(tmpdir(), "vellmar-registry-"));
  try {
    const file = join(folder, "key.reg");
    await promisify(execFile)(program, ["export", key, file, "/y"], { windowsHide: true, timeout: 60_000 });
    return await readFile(file);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
