import type { KnownHostsFile } from "#shared/known-hosts-file.ts";
import { countHashedLines, parseKnownHostsFileData } from "#shared/node/parse-known-hosts.ts";
import { readRegularFile } from "#shared/node/read-regular-file.ts";

const LONGEST_FILE_MB = 10;

export async function readKnownHostsFile(path: string): Promise<KnownHostsFile> {
  const text = (await readRegularFile(path, LONGEST_FILE_MB)).toString();
  return { entries: parseKnownHostsFileData(text), hashedLines: countHashedLines(text) };
}
