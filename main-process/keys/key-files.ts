import { open, stat } from "node:fs/promises";
import { basename } from "node:path";
import {
  checkPublicKeyIsCertificate,
  validatePrivateKeyFormat,
  validatePublicKeyFormat,
} from "#native/libvellmar/key-reader.ts";
import type { ImportedKey } from "#shared/bridge-modules.ts";

/** In bytes. A longer file cannot be a key, so there is no need to read it all. */
const LONGEST_KEY_FILE = 1_000_000;

/** Reads a private key, with the public key and the certificate that `ssh-keygen` puts beside it. */
export async function readSshKeyFromFile(path: string, label = ""): Promise<ImportedKey | undefined> {
  const private_key = await readText(path);
  if (!validatePrivateKeyFormat(private_key)) return undefined;
  const readBeside = (ending: string) => readText(path + ending).catch(() => "");
  const [publicKey, certificate] = await Promise.all([readBeside(".pub"), readBeside("-cert.pub")]);
  return {
    label: label || basename(path),
    passphrase: "",
    private_key,
    public_key: validatePublicKeyFormat(publicKey) ? publicKey : "",
    certificates: checkPublicKeyIsCertificate(certificate) ? [{ certificate }] : [],
  };
}

async function readText(path: string): Promise<string> {
  // Opening a named pipe would wait for ever.
  if (!(await stat(path)).isFile()) return "";
  await using file = await open(path);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(LONGEST_KEY_FILE));
  return buffer.toString("utf8", 0, bytesRead).trim();
}
