import { constants, open } from "node:fs/promises";

/** The path names something that is not read: a folder, a pipe, a device, or a file that is too large. */
export class UnfitFileError extends Error {
  override name = "UnfitFileError";
}

/** Reads a file whose path comes from outside, and may therefore name anything. */
export async function readRegularFile(path: string, largestMb: number): Promise<Buffer> {
  // Opening a named pipe would otherwise wait for a writer for ever.
  await using file = await open(path, constants.O_RDONLY | constants.O_NONBLOCK);
  const facts = await file.stat();
  if (!facts.isFile()) throw new UnfitFileError("This is not a regular file.");
  if (facts.size > largestMb * 2 ** 20) throw new UnfitFileError(`The file is larger than ${largestMb} MB.`);
  return await file.readFile();
}
