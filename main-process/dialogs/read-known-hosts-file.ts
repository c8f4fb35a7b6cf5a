import { constants, open } from "node:fs/promises";
import type { KnownHostsFile } from "#shared/known-hosts-file.ts";
import { countHashedLines, parseKnownHostsFileData } from "#shared/node/parse-known-hosts.ts";

const LONGEST_FILE_MB = 10;

export async function readKnownHostsFile(path: string): Promise<KnownHostsFile> {
  // Opening a named pipe would otherwise wait for a writer for ever.
  const file = await open(path, constants.O_RDONLY | constants.O_NONBLOCK);
  try {
    const facts = await file.stat();
    if (!facts.isFile()) throw new Error("This is not a regular file.");
    if (facts.size > LONGEST_FILE_MB * 2 ** 20)
      throw new Error(`The file is larger than ${LONGEST_FILE_MB} MB.`);
    const text = await file.readFile("utf8");
    return { entries: parseKnownHostsFileData(text), hashedLines: countHashedLines(text) };
  } finally {
    await file.close();
  }
}
