import { InvalidPassphrase } from "#shared/import/import-errors.ts";
import {
  type RawEntities,
  type RawHost,
  type RawIdentity,
  type RawPassword,
  rawEntitiesOf,
} from "#shared/import/raw-entities.ts";
import { flattenRawEntities } from "#shared/import/selection.ts";
import { compact, cutAtFirst, cutAtLast, splitIntoSections } from "./fields.ts";
import { groupFinder } from "./group-paths.ts";
import { createDecryptor, type Decryptor, isEncryptedAsWhole } from "./mobaxterm-cipher.ts";
import { type Line, readBookmarks, readTunnel } from "./mobaxterm-sessions.ts";

/** Reads a MobaXterm configuration. Passwords that the master password does not open stay encrypted. */
export function parseMobaXtermConfig(text: string, masterPassword?: string): RawEntities {
  const decrypt = createDecryptor(masterPassword);
  const plain = isEncryptedAsWhole(text.trim()) ? decrypt(text.trim()) : text;
  if (plain === undefined) throw new InvalidPassphrase();
  const sections = readSections(plain);
  const sectionsNamed = (name: RegExp) =>
    sections.filter(({ label }) => name.test(label)).map(({ lines }) => lines);

  const tunnelSections = sectionsNamed(/^portforwarding$/i).reverse();
  const tunnels = tunnelSections.map((lines) => lines.flatMap((line) => readTunnel(line) ?? []));
  const tree = rawEntitiesOf({
    hosts: tunnels.flatMap(mergeByServer),
    numberOfIgnoredForwards: tunnelSections.flat().length - tunnels.flat().length,
  });
  const findGroup = groupFinder(tree);
  for (const lines of sectionsNamed(/^bookmarks/i)) {
    const { hosts } = findGroup(new Map(lines).get("SubRep")?.split("\\") ?? []);
    for (const host of readBookmarks(lines)) hosts.push(host);
  }

  const credentials = readCredentials(sectionsNamed(/^credentials$/i).flat(), decrypt);
  const passwords = new Map(sectionsNamed(/^passwords$/i).flat());
  for (const host of flattenRawEntities(tree).hosts)
    host.identity = findCredential(host, credentials) ?? withSavedPassword(host, passwords, decrypt);
  return tree;
}

function readSections(text: string): { label: string; lines: Line[] }[] {
  return splitIntoSections(text).flatMap(([heading = "", ...lines]) => {
    const label = nameInBrackets(heading);
    if (label === undefined) return [];
    return { label, lines: lines.map((line) => cutAtFirst(line, "=")).filter((line) => line !== undefined) };
  });
}

function nameInBrackets(text: string): string | undefined {
  const [, rest = ""] = cutAtFirst(text, "[") ?? [];
  return cutAtFirst(rest, "]")?.[0];
}

/** Tunnels through one server become one host with several rules. */
function mergeByServer(hosts: RawHost[]): RawHost[] {
  return Array.from(Map.groupBy(hosts, ({ label }) => label).values(), (same) => ({
    ...same[0]!,
    pfRules: same.flatMap(({ pfRules }) => pfRules),
  }));
}

function openPassword(stored: string | undefined, decrypt: Decryptor): RawPassword | undefined {
  if (!stored) return undefined;
  const value = decrypt(stored);
  if (value !== undefined) return { value, encoding: "utf-8" };
  return { value: stored, encoding: "base64", decryptionAlgorithm: "MobaXterm" };
}

function readCredentials(lines: Line[], decrypt: Decryptor): Map<string | undefined, RawIdentity> {
  return new Map(
    lines.map(([label, value]) => {
      const [username, stored] = cutAtLast(value, ":") ?? [value];
      return [label, compact({ is_visible: true, label, username, password: openPassword(stored, decrypt) })];
    }),
  );
}

/** A user name like "[admin]" names a saved credential. */
function findCredential(host: RawHost, credentials: Map<string | undefined, RawIdentity>) {
  const name = nameInBrackets(host.identity.username ?? "");
  if (name === undefined) return undefined;
  const credential = credentials.get(name);
  if (!credential || !host.identityFile) return credential ?? host.identity;
  // The host's key must not get into an identity that other hosts share.
  return compact({ ...credential, is_visible: false, label: undefined });
}

function withSavedPassword(host: RawHost, passwords: Map<string, string>, decrypt: Decryptor): RawIdentity {
  const { identity, address, sshConfig } = host;
  if (!identity.username) return identity;
  const login = `${identity.username}@${address}`;
  const forPort = sshConfig?.port ? passwords.get(`ssh${sshConfig.port}:${login}`) : undefined;
  return compact({ ...identity, password: openPassword(forPort ?? passwords.get(login), decrypt) });
}
