import { createPublicKey, randomBytes, verify } from "node:crypto";
import { WireReader } from "./key-reader.ts";
import { openPrivateKey } from "./private-key.ts";
import { publicKeyLine } from "./public-key.ts";
import { pack } from "./wire-format.ts";

const USER_CERTIFICATE = 1;
const NONCE_BYTES = 32;
const CA_TYPE = "ssh-ed25519";
/** OpenSSH wants them sorted. */
const permissions = ["X11-forwarding", "agent-forwarding", "port-forwarding", "pty", "user-rc"];

/** How many fields follow the type's name in a public key. */
const fieldCounts = new Map([
  ["ssh-ed25519", 1],
  ["ssh-rsa", 2],
  ["ecdsa-sha2-nistp256", 2],
  ["sk-ecdsa-sha2-nistp256@openssh.com", 3],
]);

const certificateTypeOf = (keyType: string) => `${keyType.replace("@openssh.com", "")}-cert-v01@openssh.com`;

/** Undefined unless the line begins with one whole key of a type that can be certified. */
function readKeyLine(line: string): { type: string; fields: Buffer } | undefined {
  const [type = "", base64 = ""] = line.trim().split(/\s+/);
  const count = fieldCounts.get(type);
  const bytes = Buffer.from(base64, "base64");
  const reader = new WireReader(bytes);
  reader.strings(1 + (count ?? 0));
  if (!count || !reader.isAtEnd || publicKeyLine(bytes) !== `${type} ${base64}`) return undefined;
  return { type, fields: bytes.subarray(pack(type).length) };
}

/** A user certificate that never expires, with the name as its key id and only principal. The CA's key is Ed25519. */
export async function signCertificate(
  publicKey: string,
  caPrivateKey: string,
  name: string,
): Promise<string> {
  const key = readKeyLine(publicKey);
  if (!key) throw new Error("This public key cannot be certified");
  const ca = await openPrivateKey(caPrivateKey);
  const extensions = pack(...permissions.flatMap((permission) => [`permit-${permission}`, ""]));
  const signed = Buffer.concat([
    pack(certificateTypeOf(key.type), randomBytes(NONCE_BYTES)),
    key.fields,
    Buffer.alloc(8), // serial
    pack(USER_CERTIFICATE, name, pack(name)),
    Buffer.alloc(8), // valid after
    Buffer.alloc(8, 0xff), // valid before
    pack("", extensions, "", ca.publicKey),
  ]);
  const signature = Buffer.concat([pack(CA_TYPE), ca.sign!(signed, CA_TYPE)]);
  return publicKeyLine(Buffer.concat([signed, pack(signature)]));
}

/** Whether the certificate is for this very key, and signed by this CA. All three are lines as OpenSSH writes them. */
export function isCertifiedBy(certificate: string, publicKey: string, caPublicKey: string): boolean {
  const [key, ca] = [readKeyLine(publicKey), readKeyLine(caPublicKey)];
  if (!key || ca?.type !== CA_TYPE) return false;
  const bytes = Buffer.from(certificate.split(" ")[1] ?? "", "base64");
  const reader = new WireReader(bytes);
  const type = Buffer.from(reader.string()).toString();
  reader.string(); // nonce
  const isForKey = type === certificateTypeOf(key.type) && key.fields.equals(reader.skip(key.fields.length));
  reader.skip(8 + 4); // serial and kind
  reader.strings(2); // key id and principals
  reader.skip(8 + 8); // validity
  reader.strings(4); // options, extensions, a reserved field and the CA's key
  const signature = reader.string();
  if (!isForKey || !reader.isAtEnd) return false;

  const signatureFields = new WireReader(signature);
  signatureFields.string(); // algorithm
  const x = Buffer.from(new WireReader(ca.fields).string()).toString("base64url");
  const verifier = createPublicKey({ format: "jwk", key: { kty: "OKP", crv: "Ed25519", x } });
  return verify(null, bytes.subarray(0, -pack(signature).length), verifier, signatureFields.string());
}
