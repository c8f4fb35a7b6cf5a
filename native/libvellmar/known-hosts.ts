import { createHash, createHmac } from "node:crypto";
import { WireReader } from "./key-reader.ts";

/** One line of a `known_hosts` file. */
export interface KnownHostLine {
  marker: string;
  hostnames: string;
  /** Type and base64. */
  key: string;
}

/** A server's key as it is shown to the user. */
export interface HostKey {
  /** Type and base64. */
  text: string;
  /** The SHA-256 of the key, in base64 without padding. */
  fingerprint: string;
  /** The common name, such as "ED25519". */
  type: string;
}

/** "match" is the key that was expected; "failure" is one that must never be accepted again. */
export type HostKeyCheck = "match" | "notfound" | "mismatch" | "failure";

/** `name` is what OpenSSH would look up: the address, with the port when that is not 22. */
export function checkHostKey(lines: readonly KnownHostLine[], name: string, key: Buffer): HostKeyCheck {
  const entries = linesFor(lines, name);
  const isSame = (line: KnownHostLine) => keyBytes(line).equals(key);
  if (entries.some((line) => isRevoked(line) && isSame(line))) return "failure";
  const known = entries.filter((line) => !isRevoked(line));
  if (known.some(isSame)) return "match";
  return known.length > 0 ? "mismatch" : "notfound";
}

/** The types of a host's known keys. Unless the server sends one of these, its key appears to have changed. */
export function knownKeyTypes(lines: readonly KnownHostLine[], name: string): string[] {
  return linesFor(lines, name)
    .filter((line) => !isRevoked(line))
    .map((line) => line.key.trim().split(/\s+/)[0]!);
}

export function describeHostKey(key: Buffer): HostKey {
  const name = Buffer.from(new WireReader(key).string()).toString("latin1");
  const [, type = name] = /^(?:ssh-)?(ed25519|rsa|ecdsa|dss)/.exec(name) ?? [];
  return {
    text: `${name} ${key.toString("base64")}`,
    fingerprint: createHash("sha256").update(key).digest("base64").replace(/=+$/, ""),
    type: type.toUpperCase(),
  };
}

function linesFor(lines: readonly KnownHostLine[], name: string): KnownHostLine[] {
  return lines.filter((line) => !line.marker.includes("cert-authority") && matches(line.hostnames, name));
}

const isRevoked = (line: KnownHostLine) => line.marker.includes("revoked");
const keyBytes = (line: KnownHostLine) => Buffer.from(line.key.trim().split(/\s+/)[1] ?? "", "base64");

function matches(hostnames: string, host: string): boolean {
  const name = host.toLowerCase();
  if (hostnames.startsWith("|1|")) {
    const [, , salt, digest] = hostnames.split("|");
    return (
      createHmac("sha1", Buffer.from(salt ?? "", "base64"))
        .update(name)
        .digest("base64") === digest
    );
  }
  const patterns = hostnames
    .toLowerCase()
    .split(",")
    .map((pattern) => pattern.trim());
  const fits = (pattern: string) => fitsPattern(pattern, name);
  // A pattern that starts with "!" excludes the name, whatever else matches.
  if (patterns.some((pattern) => pattern.startsWith("!") && fits(pattern.slice(1)))) return false;
  return patterns.some((pattern) => !pattern.startsWith("!") && fits(pattern));
}

/** "*" stands for any text and "?" for any one character. */
function fitsPattern(pattern: string, name: string): boolean {
  if (!/[*?]/.test(pattern)) return pattern === name;
  // Greedy with a single backtrack point, so that a malicious pattern full of stars is no slower than a plain one.
  let [at, star, retry] = [0, -1, 0];
  for (let index = 0; index < name.length; ) {
    if (pattern[at] === "*") {
      star = at++;
      retry = index;
    } else if (at < pattern.length && (pattern[at] === "?" || pattern[at] === name[index])) {
      at++;
      index++;
    } else if (star >= 0) {
      at = star + 1;
      index = ++retry;
    } else {
      return false;
    }
  }
  return /^\**$/.test(pattern.slice(at));
}
