import {
  type RawEntities,
  type RawHost,
  type RawKeyFile,
  type RawLevel,
  type RawPortForwardingRule,
  type RawSnippet,
  rawEntitiesOf,
} from "#shared/import/raw-entities.ts";
import type { PortForwardingType } from "#shared/records/port-forwarding-rule.ts";
import { findAll, readXml, type XmlElement } from "../read-xml.ts";
import { compact, cutAtLast, readPort } from "./fields.ts";
import { openPassword } from "./securecrt-password.ts";

const KEY_FILE_NAME = "Identity Filename V2";

const forwardTables = [
  ["Port Forward Table V2", "Local Rule"],
  ["Reverse Forward Table V2", "Remote Rule"],
] as const;

/** What follows two backslashes in a command. A pause and an escape have no form in a snippet. */
const escapes: Record<string, string> = { r: "\r", n: "\n", t: "\t", b: "\b", p: "", e: "" };

const nameOf = (element: XmlElement) => element.attributes.name ?? "";
const named = (parent: XmlElement | undefined, tag: string, name: string) =>
  findAll(parent, tag).find((child) => nameOf(child) === name);
const stringOf = (parent: XmlElement | undefined, name: string) => named(parent, "string", name)?.text;
const itemsOf = (parent: XmlElement, name: string) =>
  findAll(named(parent, "array", name), "string").map(({ text }) => text);

/** Reads SecureCRT's exported settings. Passwords that the passphrase does not open stay encrypted. */
export function parseSecureCrtConfig(text: string, { passphrase = "" } = {}): RawEntities {
  const root = readXml(text);
  if (root.name !== "VanDyke") return rawEntitiesOf({});
  const keyFiles = readKeyFiles(named(root, "key", "Files"));
  const defaultKeyName = stringOf(named(root, "key", "SSH2"), KEY_FILE_NAME);
  let numberOfIgnoredForwards = 0;

  const hostOf = (session: XmlElement): RawHost | undefined => {
    const address = stringOf(session, "Hostname");
    if (!address) return undefined;
    const label = nameOf(session);
    const stored = stringOf(session, "Password V2");
    const forwards = forwardTables.flatMap(([table, type]) =>
      itemsOf(session, table).map((item) => readForward(item, type, label)),
    );
    const pfRules = forwards.filter((rule) => rule !== undefined);
    numberOfIgnoredForwards += forwards.length - pfRules.length;
    return compact({
      address,
      label,
      identity: compact({
        is_visible: false,
        username: stringOf(session, "Username") || undefined,
        password: stored ? openPassword(stored, passphrase) : undefined,
      }),
      sshConfig: { port: readPort(named(session, "dword", "[SSH2] Port")?.text) ?? 22 },
      pfRules,
      hostChain: [],
      identityFile: keyFiles.get(stringOf(session, KEY_FILE_NAME) || defaultKeyName),
    });
  };
  const levelOf = (keys: XmlElement[]): RawLevel => ({
    hosts: keys.filter(isSession).flatMap((session) => hostOf(session) ?? []),
    groups: keys
      .filter((key) => !isSession(key))
      .map((folder) => ({ label: nameOf(folder), ...levelOf(findAll(folder, "key")) })),
  });

  const top = levelOf(
    findAll(named(root, "key", "Sessions"), "key").filter((key) => nameOf(key) !== "Default"),
  );
  const snippets = readSnippets(named(root, "key", "Commands"));
  return rawEntitiesOf({ ...top, snippets, numberOfIgnoredForwards });
}

const isSession = (key: XmlElement) =>
  findAll(key, "key").length === 0 && (stringOf(key, "Hostname") ?? stringOf(key, "Username")) !== undefined;

function readKeyFiles(files: XmlElement | undefined): Map<string | undefined, RawKeyFile> {
  const keyFiles = new Map<string | undefined, RawKeyFile>();
  for (const file of findAll(files, "key")) {
    const path = stringOf(file, "Path");
    const digits = named(file, "binary", "Contents")?.text.replace(/\s/g, "");
    if (path && digits) keyFiles.set(path, { path, content: Buffer.from(digits, "hex").toString() });
  }
  return keyFiles;
}

function readForward(item: string, tableType: PortForwardingType, host_label: string) {
  const [label, listening = "", flag, hostname = "", remotePort] = item.split("|");
  const [bound_address, port] = cutAtLast(listening, ",") ?? [undefined, listening];
  const local_port = readPort(port);
  if (local_port === undefined) return undefined;
  return compact<RawPortForwardingRule>({
    label,
    pf_type: flag === "1" ? tableType : "Dynamic Rule",
    bound_address,
    local_port,
    hostname,
    remote_port: readPort(remotePort) ?? 0,
    host_label,
  });
}

function readSnippets(folder: XmlElement | undefined): RawSnippet[] {
  return findAll(folder, "key").flatMap((key) =>
    nameOf(key) === "__Commands__" ? itemsOf(key, "Default").flatMap(readCommand) : readSnippets(key),
  );
}

function readCommand(item: string): RawSnippet[] {
  const [action, command = "", label = ""] = item.split(",");
  if (action !== "SEND") return [];
  return [{ label, script: command.replace(/\\\\([rntbpe])/g, (_, letter: string) => escapes[letter]!) }];
}
