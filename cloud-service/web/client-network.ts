import type { IncomingMessage } from "node:http";
import { isIP } from "node:net";

/** A proxy appends the address that it sees to the header; whatever stands before that is the client's own claim. */
export function clientAddress(
  { headers, socket }: IncomingMessage,
  isBehindProxy: boolean,
): string | undefined {
  const forwarded = String(headers["x-forwarded-for"]).split(",").at(-1)!.trim();
  return isBehindProxy && isIP(forwarded) ? forwarded : socket.remoteAddress;
}

/** The same text for all addresses that one client can choose between: of IPv6, a whole /64 belongs to each. */
export function networkOf(address = ""): string {
  const ipv4 = /^(?:::ffff:)?(\d+\.\d+\.\d+\.\d+)$/i.exec(address)?.[1];
  if (ipv4 || isIP(address) !== 6) return ipv4 ?? address;
  const [start = [], end = []] = address
    .replace(/%.*$/, "")
    .split("::")
    .map((part) => part.split(":").filter(Boolean));
  const zeros = Array<string>(Math.max(0, 8 - start.length - end.length)).fill("0");
  const groups = [...start, ...zeros, ...end].slice(0, 4);
  return groups.map((group) => Number.parseInt(group, 16).toString(16)).join(":");
}
