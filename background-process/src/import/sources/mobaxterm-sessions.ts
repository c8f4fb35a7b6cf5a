import { defaultMoshServerCommand } from "#shared/connecting/mosh-server.ts";
import type { RawHost, RawProxy } from "#shared/import/raw-entities.ts";
import { extractStringBetweenBrackets } from "#shared/records/known-host-names.ts";
import { compact, cutAtFirst, cutAtLast, readPort } from "./fields.ts";

/** A line of a section, cut at its first "=". */
export type Line = [name: string, value: string];

interface Bookmark {
  host: RawHost;
  jumpHosts?: RawHost[];
}

type Fields = (string | undefined)[];

/** An SSH bookmark of this many fields is of an older form, with neither proxy nor key files. */
const SHORT_FORM_FIELDS = 15;
/** Every type starts with a flag, the address, and then port and user. */
const FEWEST_FIELDS = 4;

const sessionTypes: [code: string, read: (label: string, fields: Fields) => Bookmark][] = [
  ["#109#", readSsh],
  ["#98#", readTelnet],
  ["#145#", readMosh],
  ["#140#", readSftp],
];

const ruleTypes = new Map(
  Object.entries({ local: "Local Rule", remote: "Remote Rule", dynamic: "Dynamic Rule" } as const),
);

/** The hosts of one folder of bookmarks, followed by their jump hosts. */
export function readBookmarks(lines: Line[]): RawHost[] {
  const bookmarks = lines.flatMap((line) => readBookmark(line) ?? []);
  const jumpHosts = Map.groupBy(
    bookmarks.flatMap(({ jumpHosts = [] }) => jumpHosts),
    ({ label }) => label,
  );
  return [...bookmarks.map(({ host }) => host), ...jumpHosts.values().map(([first]) => first!)];
}

function readBookmark([label, value]: Line): Bookmark | undefined {
  for (const [code, read] of sessionTypes) {
    const fields = cutAtFirst(value, code)?.[1].split("%") ?? [];
    if (fields.length >= FEWEST_FIELDS && fields[1]) return read(label, fields);
  }
  return undefined;
}

function hostOf(label: string, address: string, username?: string, keyPath?: string): RawHost {
  const identity = compact({ is_visible: false, username: username || undefined });
  const identityFile = keyPath ? { path: keyPath } : undefined;
  return compact({ address, label, identity, pfRules: [], hostChain: [], identityFile });
}

function proxyOf(type: RawProxy["type"], [hostname, port, username, password]: Fields): RawProxy | undefined {
  if (!hostname) return undefined;
  const credentials = compact({ username: username || undefined, password: password || undefined });
  const identity = username || password ? { is_visible: false as const, ...credentials } : undefined;
  return compact({ type, hostname, port: readPort(port), identity });
}

function readSsh(label: string, allFields: Fields): Bookmark {
  const fields = allFields.length === SHORT_FORM_FIELDS ? allFields.slice(0, 14) : allFields;
  const piecesOf = (field: number) => fields[field]?.split("__PIPE__") ?? [];
  const [ports, users, keyPaths] = [piecesOf(9), piecesOf(10), piecesOf(15)];
  const jumpHosts = piecesOf(8).flatMap((address, n) => {
    if (!address) return [];
    const place = `${address.includes(":") ? `[${address}]` : address}:${ports[n] || 22}`;
    const host = hostOf(users[n] ? `${users[n]}@${place}` : place, address, users[n], keyPaths[n]);
    return { ...host, sshConfig: compact({ port: readPort(ports[n]) }) };
  });
  const proxy = ["1", "2", "3"].includes(fields[19] ?? "")
    ? proxyOf(fields[19] === "3" ? "http" : "socks", fields.slice(20, 23))
    : undefined;
  const host = {
    ...hostOf(label, fields[1]!, fields[3], fields[14]),
    sshConfig: compact({ port: readPort(fields[2]), proxy }),
    hostChain: jumpHosts.map((jumpHost) => jumpHost.label),
  };
  return { host, jumpHosts };
}

function readTelnet(label: string, [, address, port, user]: Fields): Bookmark {
  return { host: { ...hostOf(label, address!, user), telnetConfig: compact({ port: readPort(port) }) } };
}

function readMosh(label: string, fields: Fields): Bookmark {
  const [, address, user, port] = fields;
  const server = fields[7] || "mosh-server";
  const mosh_server_command =
    server === "mosh-server" ? undefined : defaultMoshServerCommand.replaceAll("mosh-server", () => server);
  const sshConfig = compact({ port: readPort(port), use_mosh: true, mosh_server_command });
  return { host: { ...hostOf(label, address!, user), sshConfig } };
}

function readSftp(label: string, fields: Fields): Bookmark {
  const hasProxy = ["1", "2", "3", "4"].includes(fields[10] ?? "");
  const proxy = hasProxy ? proxyOf("socks", fields.slice(11, 15)) : undefined;
  const sshConfig = compact({ port: readPort(fields[2]), proxy });
  return { host: { ...hostOf(label, fields[1]!, fields[3], fields[9]), sshConfig } };
}

/** A tunnel, as its SSH server with that one rule. Undefined for a line of another form. */
export function readTunnel([name, value]: Line): RawHost | undefined {
  const [kind = "", server = "", forwarded = "", remotePort, , keyPath, boundAddress, proxyText] =
    value.split(";");
  const pf_type = ruleTypes.get(kind.toLowerCase());
  const [user, place = ""] = cutAtLast(server, "@") ?? [];
  const [, address, port] = /^(.+):(\d*)$/.exec(place) ?? [];
  const [, hostname, forwardedPort] = /^(.*):(\d*)$/.exec(forwarded) ?? [];
  if (!pf_type || !address || hostname === undefined) return undefined;
  if (proxyText === undefined) throw new Error("A tunnel lacks some of its fields.");

  const [proxyKind = "", ...proxyFields] = proxyText.split(",");
  const proxy = /^SOCKS[45] proxy$/.test(proxyKind) ? proxyOf("socks", proxyFields.slice(0, 3)) : undefined;
  const rule = compact({
    label: cutAtFirst(name, ".")?.[1] || undefined,
    pf_type,
    host_label: server,
    hostname: extractStringBetweenBrackets(hostname),
    local_port: readPort(forwardedPort) ?? 0,
    remote_port: readPort(remotePort) ?? 0,
    bound_address: boundAddress,
  });
  const key = keyPath === "No SSH key selected" ? undefined : keyPath;
  return {
    ...hostOf(server, extractStringBetweenBrackets(address), user, key),
    sshConfig: compact({ port: readPort(port), proxy }),
    pfRules: [rule],
  };
}
