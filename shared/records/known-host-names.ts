import type { KnownHostFields } from "./known-host.ts";

const DEFAULT_PORT = 22;

/** The name in "[name]:2222"; a text without brackets as it is. */
export function extractStringBetweenBrackets(text: string): string {
  const start = text.indexOf("[");
  const end = text.lastIndexOf("]");
  return start >= 0 && end > start ? text.slice(start + 1, end) : text;
}

/** The machine that a known host names. Marked lines, patterns and hashed names stand for no single one. */
export function addressOfKnownHost({
  hostnames,
  marker,
}: Pick<KnownHostFields, "hostnames" | "marker">): { address: string; port: number } | undefined {
  if (marker || /^\||[*?!]/.test(hostnames)) return undefined;
  const name = hostnames.split(",")[0]!.trim();
  // With several colons and no brackets, the whole text is an IPv6 address.
  const [, host = name, portText] = /^(\[.*\]|[^:]*):([^:]*)$/.exec(name) ?? [];
  const address = extractStringBetweenBrackets(host);
  const port = Number(portText);
  const isPort = Number.isInteger(port) && port >= 1 && port <= 65535;
  return address ? { address, port: isPort ? port : DEFAULT_PORT } : undefined;
}

/**
 * The same text for entries of which one is enough: a name has one trusted key of each type, but any number of
 * revoked keys and of authorities.
 */
export function knownHostSlot({
  marker,
  hostnames,
  key,
}: Pick<KnownHostFields, "marker" | "hostnames" | "key">) {
  const [type, data] = key.trim().split(/\s+/);
  return [marker, hostnames.toLowerCase(), type, marker && data].join(" ");
}
