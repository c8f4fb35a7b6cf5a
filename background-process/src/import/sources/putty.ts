import { exportRegistryKey } from "#native/registry-js/export-key.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import {
  type RawEntities,
  type RawHost,
  type RawPortForwardingRule,
  type RawProxy,
  rawEntitiesOf,
} from "#shared/import/raw-entities.ts";
import { logger } from "#shared/logger/logger.ts";
import { extractStringBetweenBrackets } from "#shared/records/known-host-names.ts";
import { attempt, attemptAsync } from "#shared/result.ts";
import { decodeText } from "../decode-text.ts";
import { compact, cutAtFirst, cutAtLast, splitIntoSections } from "./fields.ts";
import { puttyCharsets } from "./putty-charsets.ts";

const SESSIONS_KEY = "HKEY_CURRENT_USER\\Software\\SimonTatham\\PuTTY\\Sessions";

const ruleTypes = { L: "Local Rule", R: "Remote Rule", D: "Dynamic Rule" } as const;
const proxyTypes: Partial<Record<number, RawProxy["type"]>> = { 1: "socks", 2: "socks", 3: "http" };

/** A value of the other kind counts as missing, and so does an empty text. */
interface Session {
  name: string;
  text(valueName: string): string | undefined;
  number(valueName: string): number | undefined;
}

/** Reads the sessions that PuTTY has saved on this computer. */
export async function autoImportPuttyConfig(): Promise<RawEntities> {
  if (getEnvironment().platform !== "win") throw new Error("Non-windows platforms are not supported");
  const exported = await attemptAsync(() => exportRegistryKey(SESSIONS_KEY));
  if (exported.ok) return parsePuttyConfig(decodeText(exported.value));
  logger.exception("Failed to enumerate regedit keys", exported.error);
  return rawEntitiesOf({});
}

/** Reads the sessions of a registry export. */
export function parsePuttyConfig(text: string): RawEntities {
  const hosts: RawHost[] = [];
  let numberOfIgnoredForwards = 0;
  for (const session of splitIntoSections(text).flatMap((lines) => readSession(lines) ?? [])) {
    const host = hostOf(session);
    if (!host) continue;
    const forwards = splitAt(",", session.text("PortForwardings")).filter(Boolean);
    host.pfRules = forwards.flatMap((entry) => readForward(removeEscapes(entry), session.name) ?? []);
    numberOfIgnoredForwards += forwards.length - host.pfRules.length;
    hosts.push(host);
  }
  return rawEntitiesOf({ hosts, numberOfIgnoredForwards });
}

function readSession([heading = "", ...lines]: string[]): Session | undefined {
  if (!heading.toLowerCase().startsWith(`[${SESSIONS_KEY}\\`.toLowerCase())) return undefined;
  const name = attempt(() => decodeName(heading.slice(1, -1).split("\\").at(-1)!));
  if (!name.ok) return undefined;
  const values = new Map<string, string | number>();
  for (const line of lines) {
    const [valueName, data] = cutAtFirst(line, "=") ?? [];
    if (valueName !== undefined) values.set(unquote(valueName), readData(data!));
  }
  return {
    name: name.value,
    text(valueName) {
      const value = values.get(valueName);
      return typeof value === "string" && value ? value : undefined;
    },
    number(valueName) {
      const value = values.get(valueName);
      return Number.isInteger(value) ? (value as number) : undefined;
    },
  };
}

/** PuTTY escapes the bytes that a name has in the system's own character set: "ü" is "%FC" in the West. */
function decodeName(escaped: string): string {
  const name = attempt(() => decodeURIComponent(escaped));
  if (name.ok) return name.value;
  const inUtf8 = escaped.replace(/%[89a-f][\da-f]/gi, (byte) =>
    encodeURIComponent(decodeText(Buffer.from(byte.slice(1), "hex"))),
  );
  return decodeURIComponent(inUtf8);
}

function readData(data: string): string | number {
  if (data.startsWith("dword:")) return Number.parseInt(data.slice("dword:".length), 16);
  return data.startsWith('"') ? unquote(data) : data;
}

const removeEscapes = (text: string) => text.replace(/\\(.)/g, "$1");
const unquote = (text: string) => removeEscapes(text.slice(1, -1));
const splitAt = (separator: "," | "=", text?: string) =>
  text?.split(new RegExp(`(?<!\\\\)${separator}`)) ?? [];

function hostOf(session: Session): RawHost | undefined {
  const hostName = session.text("HostName") ?? "";
  // PuTTY takes "user@host" as a host name, and logs in as that user.
  const [username, address] = cutAtLast(hostName, "@") ?? [session.text("UserName"), hostName];
  if (!address) return undefined;
  const protocol = session.text("Protocol");
  const keyPath = session.text("PublicKeyFile");
  const basics = (defaultPort: number) => {
    const port = session.number("PortNumber");
    const charset = puttyCharsets.get(session.text("LineCodePage"));
    return { port: port === defaultPort ? undefined : port, charset };
  };
  const sshConfig = () => ({
    ...basics(22),
    agent_forwarding: session.number("AgentFwd") ? true : undefined,
    env_variables: readVariables(session.text("Environment")),
    proxy: readProxy(session),
  });
  return compact({
    address,
    label: session.name,
    identity: compact({ is_visible: false, username }),
    sshConfig: protocol === "ssh" ? compact(sshConfig()) : undefined,
    telnetConfig: protocol === "telnet" ? compact(basics(23)) : undefined,
    pfRules: [],
    hostChain: [],
    identityFile: keyPath ? { path: keyPath } : undefined,
  });
}

function readVariables(environment: string | undefined) {
  const variables = splitAt(",", environment)
    .map((entry) => splitAt("=", entry).map(removeEscapes))
    .flatMap(([name, value = ""]) => (name ? { name, value } : []));
  return variables.length > 0 ? variables : undefined;
}

function readProxy(session: Session): RawProxy | undefined {
  const type = proxyTypes[session.number("ProxyMethod") ?? 0];
  const hostname = session.text("ProxyHost");
  if (!type || !hostname) return undefined;
  const [username, password] = [session.text("ProxyUsername"), session.text("ProxyPassword")];
  const identity = username || password ? compact({ is_visible: false, username, password }) : undefined;
  return compact({ type, hostname, port: session.number("ProxyPort"), identity });
}

/** An entry reads like "L8080=db:5432" or "4R10.0.0.1:80=[::1]:80", where the 4 is an address family. */
function readForward(entry: string, host_label: string): RawPortForwardingRule | undefined {
  const [listening, destination] = cutAtFirst(entry, "=") ?? [entry, ""];
  const [, letter, address, port] = /^[^LRD]*([LRD])(?:(.*):)?(\d+)$/.exec(listening) ?? [];
  if (!letter) return undefined;
  const [, hostname = "127.0.0.1", remotePort = 0] = /^(.*):(\d+)$/.exec(destination) ?? [];
  return compact({
    pf_type: ruleTypes[letter as keyof typeof ruleTypes],
    local_port: Number(port),
    remote_port: Number(remotePort),
    hostname: extractStringBetweenBrackets(hostname),
    bound_address: address ? extractStringBetweenBrackets(address) : undefined,
    host_label,
  });
}
