import {
  type RawEntities,
  type RawHost,
  type RawKeyFile,
  type RawPortForwardingRule,
  rawEntitiesOf,
} from "#shared/import/raw-entities.ts";
import { invariant } from "#shared/invariant.ts";
import type { EnvVariable } from "#shared/records/env-variables.ts";
import { extractStringBetweenBrackets } from "#shared/records/known-host-names.ts";
import { isNonNullable } from "#shared/records/non-nullable.ts";
import type { PortForwardingType } from "#shared/records/port-forwarding-rule.ts";
import { resolveKeyPath } from "../key-path.ts";
import { compact, cutAtLast, readPort } from "./fields.ts";
import { type HostSettings, OpenSshSettings, valuesOf } from "./openssh-settings.ts";

const forwardKeywords = [
  ["localforward", "Local Rule"],
  ["remoteforward", "Remote Rule"],
  ["dynamicforward", "Dynamic Rule"],
] as const;

/** Nobody logs in through more. Without a limit, a small file of hosts in a row would fill the memory. */
const LONGEST_CHAIN = 32;
const MOST_RULES = 200_000;

/** Reads the hosts of an OpenSSH configuration. Hosts that name one of `keyFiles` get that very object. */
export function parseSshConfig(text: string, keyFiles: readonly RawKeyFile[] = []): RawEntities {
  const config = new OpenSshSettings(text);
  const keysByPath = new Map(keyFiles.map((file) => [resolveKeyPath(file.path), file]));
  const hosts = new Map<string, RawHost>();
  let numberOfRules = 0;
  let numberOfIgnoredForwards = 0;
  let numberOfIgnoredProxyCommands = 0;

  const keyFileOf = ({ own, all }: HostSettings) => {
    const [first, second] = [own, all].map((list) => valuesOf(list, "identityfile")).find(hasAny) ?? [];
    const path = second ?? first;
    if (!path || path === "none") return undefined;
    const resolved = resolveKeyPath(path);
    if (!keysByPath.has(resolved)) keysByPath.set(resolved, { path });
    return keysByPath.get(resolved);
  };
  const addHost = (label: string, destination: Destination) => {
    const settings = config.compute(destination.name);
    const host = compact<RawHost>({
      ...hostOf(label, destination, settings),
      identityFile: keyFileOf(settings),
    });
    hosts.set(label, host);
    if (proxyOf(settings).proxycommand) numberOfIgnoredProxyCommands++;
    return { host, settings };
  };

  for (const name of config.names) {
    const { host, settings } = addHost(name, { name });
    const rules = forwardKeywords.flatMap(([keyword, type]) =>
      [...new Set(valuesOf(settings.all, keyword))].map((value) => readForward(value, type, name)),
    );
    host.pfRules = rules.filter(isNonNullable);
    numberOfRules += host.pfRules.length;
    // A general block repeats its rules for every host.
    invariant(numberOfRules <= MOST_RULES);
    numberOfIgnoredForwards += rules.length - host.pfRules.length;
  }
  // The loop also visits the jump hosts that it adds.
  for (const { hostChain } of hosts.values()) {
    for (const jump of hostChain) if (!hosts.has(jump)) addHost(jump, readDestination(jump));
  }
  return rawEntitiesOf({
    hosts: Array.from(hosts.values(), (host) => ({ ...host, hostChain: wholeWayTo(host, hosts) })),
    numberOfIgnoredSubconfigs: text.match(/^[ \t]*include[ \t=]/gim)?.length ?? 0,
    numberOfIgnoredForwards,
    numberOfIgnoredProxyCommands,
  });
}

const hasAny = (list: unknown[]) => list.length > 0;

/** A name, with the user and port that overrule its settings. */
interface Destination {
  name: string;
  user?: string;
  port?: number;
}

/** Reads `[user@]host[:port]`, which may also be written as an `ssh://` address. */
function readDestination(text: string): Destination {
  const bare = text.replace(/^ssh:\/\//, "");
  const [user, place] = cutAtLast(bare, "@") ?? [undefined, bare];
  const [, host = place, port] = /^(\[.*\]|[^:]*):(\d+)$/.exec(place) ?? [];
  return { name: extractStringBetweenBrackets(host), user, port: readPort(port) };
}

/** Whichever of the two keywords comes first puts the other out of use. */
function proxyOf({ all }: HostSettings): { proxyjump?: string; proxycommand?: string } {
  const [keyword, value] = all.find(([each]) => ["proxyjump", "proxycommand"].includes(each)) ?? [];
  return keyword && value?.toLowerCase() !== "none" ? { [keyword]: value } : {};
}

function hostOf(label: string, { name, user, port }: Destination, settings: HostSettings): RawHost {
  const first = (wanted: string) => settings.all.find(([keyword]) => keyword === wanted)?.[1];
  const forwardsAgent = first("forwardagent");
  const variables = readVariables(first("sendenv"));
  const jumps = proxyOf(settings).proxyjump?.split(",") ?? [];
  return {
    address: first("hostname")?.replace(/%[h%]/g, (token) => (token === "%h" ? name : "%")) || name,
    label,
    // Users of a Windows domain are mostly written with two backslashes, which stand for one.
    identity: {
      is_visible: false,
      label,
      username: user ?? first("user")?.replaceAll("\\\\", "\\") ?? null,
    },
    sshConfig: compact({
      agent_forwarding: forwardsAgent === undefined ? undefined : /^(yes|true)$/i.test(forwardsAgent),
      port: port ?? readPort(first("port")),
      env_variables: hasAny(variables) ? variables : undefined,
    }),
    pfRules: [],
    hostChain: jumps
      .map((jump) => jump.trim())
      .filter(Boolean)
      .slice(-LONGEST_CHAIN),
  };
}

/**
 * OpenSSH reaches the first jump host through that host's own jump hosts, while a chain here lists the whole way.
 * A general block may send a jump host through itself: the way ends where it would repeat.
 */
function wholeWayTo(host: RawHost, hosts: ReadonlyMap<string, RawHost>): string[] {
  let way = [host.label];
  for (let { hostChain: before } = host; ; { hostChain: before } = hosts.get(way[0]!)!) {
    const repeated = before.findIndex((label) => way.includes(label));
    const added = repeated < 0 ? before : before.slice(0, repeated);
    if (!hasAny(added) || way.length > LONGEST_CHAIN) return way.slice(0, -1).slice(-LONGEST_CHAIN);
    way = [...added, ...way];
  }
}

function readVariables(sendEnv = ""): EnvVariable[] {
  return sendEnv
    .split(" ")
    .map((word) => word.split("="))
    .filter(([name]) => name && !/^-|[*?]/.test(name))
    .map(([name = "", value]) => ({
      name,
      value: value ?? (Object.hasOwn(process.env, name) ? process.env[name]! : ""),
    }));
}

/** Undefined for a forward from or to a socket path, and for a SOCKS proxy on the server. */
function readForward(value: string, pf_type: PortForwardingType, host_label: string) {
  const [listening = "", destination = ""] = value.replaceAll('"', "").split(/\s+/);
  const [address, port] = cutAtLast(listening, ":") ?? ["", listening];
  const [hostname, remotePort] = cutAtLast(destination, ":") ?? ["127.0.0.1", ""];
  // Port 0 lets the server choose.
  const local_port = port === "0" ? 0 : readPort(port);
  const remote_port = pf_type === "Dynamic Rule" ? 0 : readPort(remotePort);
  if (local_port === undefined || remote_port === undefined) return undefined;
  return compact<RawPortForwardingRule>({
    pf_type,
    local_port,
    remote_port,
    hostname: extractStringBetweenBrackets(hostname),
    bound_address: address === "*" ? "0.0.0.0" : extractStringBetweenBrackets(address) || undefined,
    host_label,
  });
}
