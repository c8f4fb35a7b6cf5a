/** The link schemes that the program handles. */
export const DEEPLINK_PROTOCOLS = ["vellmar", "ssh"] as const;

const DEFAULT_SSH_PORT = 22;

interface ParsedDeeplink {
  url: URL;
  protocol: (typeof DEEPLINK_PROTOCOLS)[number];
}

export interface SshLink {
  address: string;
  port: number;
  username: string | null;
}

export interface SharedHostLink {
  address: string;
  port: number;
  label: string | null;
  username: string | null;
  os: string | null;
  id: string | null;
}

/** What an invitation to a live terminal names. */
export interface LiveTerminalLink {
  peerId: string;
  terminalTitle: string;
  connectionId: string;
  version: string;
  password: string;
}

/** Finds the single link among the program's arguments. Several would be ambiguous and are ignored. */
export function findDeeplinkArgument(args: readonly string[]): string | null {
  // The "://" is part of the comparison, so an argument such as "ssh" or "ssh-key" is not taken
  // for a link.
  const links = args.filter((arg) => DEEPLINK_PROTOCOLS.some((protocol) => arg.startsWith(`${protocol}://`)));
  return links.length === 1 ? links[0]! : null;
}

export function parseDeeplink(link: string | null | undefined): ParsedDeeplink {
  if (!link) throw new Error("Deeplink is empty");
  const protocol = DEEPLINK_PROTOCOLS.find((name) => link.startsWith(name));
  if (!protocol) throw new Error("Unsupported deeplink protocol");
  if (!link.startsWith(`${protocol}://`)) throw new Error("URI malformed");
  // decodeURI leaves escapes of reserved characters alone, so a "%26" or "%23" inside a value
  // can't yet split the parameters. It throws on an invalid escape.
  return { url: new URL(decodeURI(link)), protocol };
}

export function parseSshLink(url: URL): SshLink {
  // The URL keeps the brackets of an IPv6 address, which are removed here: "[::1]" becomes "::1".
  const address = decodeLeniently(url.hostname).replace(/^\[(.*)\]$/, "$1");
  if (!address) throw new Error("Cannot open host from ssh deeplink. Missing arguments");
  return { address, port: parsePort(url.port), username: decodeLeniently(url.username) || null };
}

export function parseSharedHostLink(url: URL): SharedHostLink {
  const parameters = fragmentParameters(url);
  // The text "undefined" counts as absent, like an empty value. URLSearchParams has already
  // decoded the value once; this decodes it again.
  const read = (name: string): string | null => {
    const value = parameters.get(name);
    return value && value !== "undefined" ? decodeLeniently(value) : null;
  };
  const ip = parameters.get("ip");
  if (!ip) throw new Error("Cannot open shared host. Missing arguments");
  return {
    address: decodeLeniently(ip),
    port: parsePort(read("port")),
    label: read("label"),
    username: read("username"),
    os: read("os"),
    id: read("id"),
  };
}

/**
 * Unlike in a host link, values are not decoded a second time. Only the title may be missing; any
 * other absent or empty value throws.
 */
export function parseLiveTerminalLink(url: URL): LiveTerminalLink {
  const parameters = fragmentParameters(url);
  const read = (name: string): string => {
    const value = parameters.get(name);
    if (!value) throw new Error("Cannot open live terminal. Missing arguments");
    return value;
  };
  return {
    peerId: read("peerId"),
    terminalTitle: parameters.get("terminalTitle") ?? "",
    connectionId: read("connectionId"),
    version: read("version"),
    password: read("pwd"),
  };
}

/**
 * Empty, absent or non-numeric text gives 22. Parsing stops at the first character that is not a
 * digit, so "2200x" gives 2200.
 */
export function parsePort(text: string | null | undefined): number {
  const port = Number.parseInt(text ?? "", 10);
  return Number.isNaN(port) ? DEFAULT_SSH_PORT : port;
}

/**
 * Drops the leading "#". URLSearchParams reads "+" as a space, so a real plus has to be written as
 * "%2B".
 */
const fragmentParameters = (url: URL) => new URLSearchParams(url.hash.slice(1));

/** A "%" that does not start an escape is kept as it is, since a label may well say "100%". */
function decodeLeniently(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    // Decoding is all or nothing: one invalid escape leaves the valid ones in the same text
    // undecoded too.
    return text;
  }
}
