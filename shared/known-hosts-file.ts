import { KnownHost } from "./records/known-host.ts";

export interface KnownHostsEntry {
  /** "@revoked", "@cert-authority", or empty. */
  marker: string;
  /** One name or pattern; a whole list where it excludes a name. */
  host: string;
  /** The key's type, its text and any comment. */
  publicKey: string;
  /** The MD5 digest of the key, in hexadecimal. */
  fingerprint: string;
}

export interface KnownHostsFile {
  entries: KnownHostsEntry[];
  /** How many lines were skipped because their name is hashed. */
  hashedLines: number;
}

export function knownHostOfEntry({ marker, host, publicKey }: KnownHostsEntry): KnownHost {
  const [type, data, ...comment] = publicKey.split(" ");
  return new KnownHost({ marker, hostnames: host, key: `${type} ${data}`, comment: comment.join(" ") });
}
