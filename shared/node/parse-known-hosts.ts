import { createHash } from "node:crypto";
import type { KnownHostsEntry } from "../known-hosts-file.ts";
import { knownHostSlot } from "../records/known-host-names.ts";

const MARKERS = ["@revoked", "@cert-authority"];
const HASHED = "|1|";

const linesOf = (text: string) => text.split("\n").map((line) => line.trim());

/** The entries of a `known_hosts` text, without hashed names and lines that hold no valid key. */
export function parseKnownHostsFileData(text = ""): KnownHostsEntry[] {
  const entries = new Map<string, KnownHostsEntry>();
  for (const entry of linesOf(text).flatMap(parseLine)) {
    const slot = knownHostSlot({ marker: entry.marker, hostnames: entry.host, key: entry.publicKey });
    if (!entries.has(slot)) entries.set(slot, entry);
  }
  return [...entries.values()];
}

export const countHashedLines = (text: string): number =>
  linesOf(text).filter((line) => line.startsWith(HASHED)).length;

function parseLine(line: string): KnownHostsEntry[] {
  // A marked line counts even with a hashed name: a revocation must never be lost.
  if (line.startsWith("#") || line.startsWith(HASHED)) return [];
  const fields = line.split(/\s+/);
  const marker = line.startsWith("@") ? fields.shift()! : "";
  const [list = "", type = "", data = ""] = fields;
  const key = Buffer.from(data, "base64");
  if ((marker && !MARKERS.includes(marker)) || !isKeyOfType(key, type)) return [];

  const names = list.split(",").filter(Boolean);
  const publicKey = fields.slice(1).join(" ");
  const fingerprint = createHash("md5").update(key).digest("hex");
  // Taken apart, the list would trust the key for the very name that it excludes.
  const hosts = names.some((name) => name.startsWith("!")) ? [list] : names;
  return hosts.map((host) => ({ marker, host, publicKey, fingerprint }));
}

/** A public key is its type's name and at least one more field, each with its length before it. */
function isKeyOfType(key: Buffer, type: string): boolean {
  const fields: Buffer[] = [];
  let at = 0;
  while (at + 4 <= key.length) {
    const end = at + 4 + key.readUInt32BE(at);
    fields.push(key.subarray(at + 4, end));
    at = end;
  }
  return at === key.length && fields.length > 1 && fields[0]!.toString() === type;
}
