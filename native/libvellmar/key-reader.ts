/** The type of key in a text, detected from its structure alone: no passphrase is needed and nothing is decrypted. */
type KeyType = "ed" | "ec" | "rsa" | "dsa" | "sk-ed" | "sk-ec" | "ml-dsa" | "unknown";

interface PrivateKeyText {
  type: KeyType;
  isEncrypted: boolean;
  /** In SSH's wire format. Only OpenSSH's format shows it without the passphrase. */
  publicKey?: Uint8Array;
}

/** Normal keys use a few dozen rounds; a malicious one must not keep the machine busy for hours. */
export const MAX_KDF_ROUNDS = 10_000;

/** The key type of a private key text; "unknown" for anything else, and where encryption hides it. */
export function getKeyTypeFromPrivateKey(text: string): KeyType {
  return readPrivateKey(text)?.type ?? "unknown";
}

export function checkPrivateKeyEncrypted(text: string): boolean {
  return readPrivateKey(text)?.isEncrypted ?? false;
}

/** Whether the text holds a whole private key in a form that the program can log in with. */
export function validatePrivateKeyFormat(text: string): boolean {
  return readPrivateKey(text) !== undefined;
}

/** Whether the text is one public key or certificate as OpenSSH writes it: type, base64 and perhaps a comment. */
export function validatePublicKeyFormat(text: string): boolean {
  return readPublicKey(text) !== undefined;
}

export function checkPublicKeyIsCertificate(text: string): boolean {
  return readPublicKey(text)?.isCertificate ?? false;
}

/** The public key in SSH's wire format, if the private key's format shows it. */
export function getVisiblePublicKey(privateKey: string): Uint8Array | undefined {
  return readPrivateKey(privateKey)?.publicKey;
}

/** The application id that a key on a security key was made for; undefined for all other keys. */
export function getSecurityKeyApplication(privateKey: string): string | undefined {
  const key = readPrivateKey(privateKey);
  if (!key?.publicKey || !key.type.startsWith("sk-")) return undefined;
  const reader = new WireReader(key.publicKey);
  reader.strings(key.type === "sk-ec" ? 3 : 2);
  return new TextDecoder().decode(reader.string());
}

/** Each algorithm name with its type and the number of strings that follow the name in its public key. */
const algorithms: Record<string, [KeyType, fieldCount: number]> = {
  "ssh-ed25519": ["ed", 1],
  "ecdsa-sha2-nistp256": ["ec", 2],
  "ecdsa-sha2-nistp384": ["ec", 2],
  "ecdsa-sha2-nistp521": ["ec", 2],
  "ssh-rsa": ["rsa", 2],
  "ssh-dss": ["dsa", 4],
  "sk-ssh-ed25519@openssh.com": ["sk-ed", 2],
  "sk-ecdsa-sha2-nistp256@openssh.com": ["sk-ec", 3],
};

const ML_DSA_PREFIX = "ssh-mldsa";
const CERTIFICATE_SUFFIX = "-cert-v01@openssh.com";

/** The object identifiers that PKCS#8 names an algorithm with, as hexadecimal digits. */
const pkcs8Algorithms: Record<string, KeyType> = {
  "2b6570": "ed",
  "2a8648ce3d0201": "ec",
  "2a864886f70d010101": "rsa",
  "2a8648ce380401": "dsa",
};

/** Each older PEM format has its own label, and contains at least this many values. */
const pemLabels: Record<string, [KeyType, valueCount: number]> = {
  "RSA PRIVATE KEY": ["rsa", 9],
  "DSA PRIVATE KEY": ["dsa", 6],
  "EC PRIVATE KEY": ["ec", 2],
};

function readPrivateKey(text: string): PrivateKeyText | undefined {
  // Searched for, not expected at the start: OpenSSL writes the parameters of a curve before its key.
  const begin = /-----BEGIN ((?:OPENSSH |RSA |DSA |EC |ENCRYPTED )?PRIVATE KEY)-----/.exec(text);
  if (!begin) return undefined;
  const label = begin[1]!;
  const start = begin.index + begin[0].length;
  const end = text.indexOf(`-----END ${label}-----`, start);
  if (end < 0) return undefined;

  const lines = text.slice(start, end).split(/[\r\n]+/);
  const isHeader = (line: string) => line.includes(":");
  const bytes = decodeBase64(lines.filter((line) => !isHeader(line)).join(""));
  if (!bytes) return undefined;
  if (label === "OPENSSH PRIVATE KEY") return readOpenSshKey(bytes);

  const pem = pemLabels[label];
  if (pem && lines.some((line) => /^\s*Proc-Type:.*ENCRYPTED/.test(line))) {
    // Every cipher of this format works on blocks of 8 or 16 bytes.
    return bytes.length > 0 && bytes.length % 8 === 0 ? { type: pem[0], isEncrypted: true } : undefined;
  }
  const values = readSequence(bytes, 0, bytes.length);
  if (!values) return undefined;
  if (pem) return values.length >= pem[1] ? { type: pem[0], isEncrypted: false } : undefined;
  if (label === "ENCRYPTED PRIVATE KEY") {
    return values.length === 2 ? { type: "unknown", isEncrypted: true } : undefined;
  }
  const type = pkcs8Type(bytes, values);
  return type && { type, isEncrypted: false };
}

export const OPENSSH_MAGIC = "openssh-key-v1\0";
const authenticatedCiphers = /gcm|poly1305/;

function readOpenSshKey(bytes: Uint8Array): PrivateKeyText | undefined {
  if (latin1(bytes.subarray(0, OPENSSH_MAGIC.length)) !== OPENSSH_MAGIC) return undefined;
  const reader = new WireReader(bytes.subarray(OPENSSH_MAGIC.length));
  const cipher = latin1(reader.string());
  reader.string(); // name of the key derivation
  reader.string(); // its options
  const keyCount = reader.uint32();
  const publicBlob = reader.string();
  const publicKey = readPublicBlob(publicBlob);
  const secret = new WireReader(reader.string());
  if (authenticatedCiphers.test(cipher)) reader.skip(16);
  if (!reader.isAtEnd || keyCount !== 1 || !publicKey || publicKey.isCertificate) return undefined;

  const isEncrypted = cipher !== "none";
  if (!isEncrypted) {
    // The same random number is stored twice, to detect a wrong passphrase.
    const [check, repeated] = [secret.uint32(), secret.uint32()];
    const name = latin1(secret.string());
    if (secret.isBroken || check !== repeated || name !== publicKey.name) return undefined;
  }
  return { type: publicKey.type, isEncrypted, publicKey: publicBlob };
}

interface PublicKeyBlob {
  name: string;
  type: KeyType;
  isCertificate: boolean;
}

function readPublicKey(text: string): PublicKeyBlob | undefined {
  const line = /^(\S+)[ \t]+(\S+)(?:[ \t].*)?$/.exec(text.trim());
  const bytes = line && decodeBase64(line[2]!);
  const key = bytes ? readPublicBlob(bytes) : undefined;
  return key?.name === line?.[1] ? key : undefined;
}

function readPublicBlob(bytes: Uint8Array): PublicKeyBlob | undefined {
  const reader = new WireReader(bytes);
  const name = latin1(reader.string());
  const isCertificate = name.endsWith(CERTIFICATE_SUFFIX);
  const plainName = isCertificate ? name.slice(0, -CERTIFICATE_SUFFIX.length) : name;
  const isMlDsa = plainName.startsWith(ML_DSA_PREFIX);
  const algorithm: [KeyType, number] | undefined = isMlDsa
    ? ["ml-dsa", 1]
    : (own(algorithms, plainName) ??
      (isCertificate ? own(algorithms, `${plainName}@openssh.com`) : undefined));
  if (!algorithm) return undefined;

  const [type, fieldCount] = algorithm;
  if (isCertificate) reader.string(); // nonce
  reader.strings(fieldCount);
  if (isCertificate) {
    reader.skip(8 + 4); // serial number, kind
    reader.strings(2); // key id, principals
    reader.skip(8 + 8); // valid from, valid to
    reader.strings(5); // critical options, extensions, reserved, the authority's key, signature
  }
  return reader.isAtEnd ? { name, type, isCertificate } : undefined;
}

/**
 * Reads SSH's wire format. Past the end it returns empty values, so that a caller only checks once, at the end,
 * whether the input was complete.
 */
export class WireReader {
  isBroken = false;
  #bytes: Uint8Array;
  #at = 0;

  constructor(bytes: Uint8Array) {
    this.#bytes = bytes;
  }

  get isAtEnd(): boolean {
    return !this.isBroken && this.#at === this.#bytes.length;
  }

  skip(length: number): Uint8Array {
    const start = this.#at;
    if (this.isBroken || length > this.#bytes.length - start) {
      this.isBroken = true;
      return new Uint8Array();
    }
    this.#at += length;
    return this.#bytes.subarray(start, this.#at);
  }

  uint32(): number {
    return this.skip(4).reduce((value, byte) => value * 256 + byte, 0);
  }

  string(): Uint8Array {
    return this.skip(this.uint32());
  }

  strings(count: number): void {
    for (let read = 0; read < count; read++) this.string();
  }
}

interface DerValue {
  tag: number;
  start: number;
  end: number;
}

const DER_SEQUENCE = 0x30;
const DER_OBJECT_IDENTIFIER = 0x06;

/** The values inside the one sequence that fills the given range exactly. */
function readSequence(bytes: Uint8Array, start: number, end: number): DerValue[] | undefined {
  const sequence = readDerValue(bytes, start, end);
  if (sequence?.tag !== DER_SEQUENCE || sequence.end !== end) return undefined;
  const values: DerValue[] = [];
  for (let at = sequence.start; at < end; at = values.at(-1)!.end) {
    const value = readDerValue(bytes, at, end);
    if (!value) return undefined;
    values.push(value);
  }
  return values;
}

function readDerValue(bytes: Uint8Array, at: number, limit: number): DerValue | undefined {
  const tag = bytes[at];
  let length = bytes[at + 1];
  if (tag === undefined || length === undefined) return undefined;
  let start = at + 2;
  if (length >= 0x80) {
    const lengthBytes = bytes.subarray(start, start + length - 0x80);
    if (lengthBytes.length === 0 || lengthBytes.length > 4) return undefined;
    length = lengthBytes.reduce((value, byte) => value * 256 + byte, 0);
    start += lengthBytes.length;
  }
  return start + length <= limit ? { tag, start, end: start + length } : undefined;
}

/** Version, algorithm (its identifier first) and the key itself. */
function pkcs8Type(bytes: Uint8Array, [, algorithm, key]: DerValue[]): KeyType | undefined {
  if (!algorithm || !key || algorithm.tag !== DER_SEQUENCE) return undefined;
  const identifier = readDerValue(bytes, algorithm.start, algorithm.end);
  if (identifier?.tag !== DER_OBJECT_IDENTIFIER) return undefined;
  const digits = Array.from(bytes.subarray(identifier.start, identifier.end), (byte) =>
    byte.toString(16).padStart(2, "0"),
  ).join("");
  return own(pkcs8Algorithms, digits);
}

/** An untrusted name could match an inherited property such as "constructor". */
function own<Value>(table: Record<string, Value>, name: string): Value | undefined {
  return Object.hasOwn(table, name) ? table[name] : undefined;
}

function decodeBase64(text: string): Uint8Array | undefined {
  try {
    const characters = atob(text);
    const bytes = new Uint8Array(characters.length);
    for (let index = 0; index < bytes.length; index++) bytes[index] = characters.charCodeAt(index);
    return bytes;
  } catch {
    return undefined;
  }
}

function latin1(bytes: Uint8Array): string {
  // An algorithm's or a cipher's name; a forged length could make it too long to pass as arguments.
  return String.fromCharCode(...bytes.subarray(0, 100));
}
