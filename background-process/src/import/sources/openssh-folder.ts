import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { validatePublicKeyFormat } from "#native/libvellmar/key-reader.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { hasCode } from "#shared/failure.ts";
import { NoEntitiesError } from "#shared/import/import-errors.ts";
import type { RawEntities, RawHost } from "#shared/import/raw-entities.ts";
import { knownHostOfEntry } from "#shared/known-hosts-file.ts";
import { countHashedLines, parseKnownHostsFileData } from "#shared/node/parse-known-hosts.ts";
import { readRegularFile } from "#shared/node/read-regular-file.ts";
import type { KnownHost } from "#shared/records/known-host.ts";
import { addressOfKnownHost } from "#shared/records/known-host-names.ts";
import { attempt, attemptAsync } from "#shared/result.ts";
import { decodeText } from "../decode-text.ts";
import { parseSshConfig } from "./openssh-config.ts";
import { OpenSshSettings } from "./openssh-settings.ts";

const LARGEST_FILE_MB = 10;

interface TextFile {
  name: string;
  path: string;
  text: string;
}

/** Reads the user's SSH folder: its configurations, its keys and its known hosts. */
export async function autoImportSshConfig(): Promise<RawEntities> {
  const { platform, homePath } = getEnvironment();
  if (platform === "win") throw new Error("Windows platforms are not supported");
  const files = await readTextFiles(join(homePath, ".ssh"));
  const keyPaths = files.filter(isPrivateKey).map(({ path }) => ({ path }));
  const configurations = files.filter(isConfiguration).map(({ text }) => text);
  const tree = parseSshConfig(configurations.join("\n"), keyPaths);
  const knownHostsText = files.find(({ name }) => name === "known_hosts")?.text ?? "";
  const knownHosts = parseKnownHostsFileData(knownHostsText).map(knownHostOfEntry);
  return {
    ...tree,
    hosts: [...tree.hosts, ...hostsOf(knownHosts)],
    knownHosts,
    keyPaths,
    numberOfHashedKnownHosts: countHashedLines(knownHostsText),
  };
}

async function readTextFiles(folder: string): Promise<TextFile[]> {
  const names = await readdir(folder).catch((error) => {
    if (!hasCode(error, "ENOENT", "ENOTDIR")) throw error;
    throw new NoEntitiesError("", "There is no ~/.ssh folder on this computer.");
  });
  const files: TextFile[] = [];
  for (const name of names.sort()) {
    const path = join(folder, name);
    const read = await attemptAsync(async () => decodeText(await readRegularFile(path, LARGEST_FILE_MB)));
    if (read.ok) files.push({ name, path, text: read.value });
    // Without the main file, the rest would pass for the whole folder.
    else if (name === "config") throw read.error;
  }
  return files;
}

/** Also a key that the program cannot use: the user is told after the import that it was left out. */
const isPrivateKey = ({ text }: TextFile) =>
  /^(-----BEGIN [A-Z ]*PRIVATE KEY-----|PuTTY-User-Key-File-\d+:)/m.test(text);

function isConfiguration(file: TextFile): boolean {
  const { name, text } = file;
  if (name === "config") return true;
  if (/^(known_hosts|authorized_keys)/.test(name)) return false;
  if (isPrivateKey(file) || validatePublicKeyFormat(text.trim())) return false;
  return attempt(() => new OpenSshSettings(text)).ok;
}

/** One host for each name and port, however many keys it has. */
function hostsOf(knownHosts: readonly KnownHost[]): RawHost[] {
  const machines = knownHosts.flatMap((knownHost) => addressOfKnownHost(knownHost) ?? []);
  const unique = new Map(machines.map((machine) => [`${machine.address} ${machine.port}`, machine]));
  return Array.from(unique.values(), ({ address, port }) => ({
    address,
    label: address,
    identity: { is_visible: false },
    sshConfig: { port },
    pfRules: [],
    hostChain: [],
  }));
}
