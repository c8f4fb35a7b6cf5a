import { basename } from "node:path";
import {
  checkPublicKeyIsCertificate,
  validatePrivateKeyFormat,
  validatePublicKeyFormat,
} from "#native/libvellmar/key-reader.ts";
import type { ImportedKey } from "../bridge-modules.ts";
import { readRegularFile, UnfitFileError } from "./read-regular-file.ts";

/** A larger file cannot be a key. */
const LARGEST_KEY_FILE_MB = 1;

/** Resolves to undefined if the file holds no private key. */
export async function readSshKeyFromFile(path: string, label = ""): Promise<ImportedKey | undefined> {
  const private_key = await readKeyText(path);
  if (!validatePrivateKeyFormat(private_key)) return undefined;
  return { label: label || basename(path), passphrase: "", private_key, ...(await readPublicFiles(path)) };
}

/** Reads the public key and the certificate that `ssh-keygen` puts beside a private key. */
export async function readPublicFiles(
  path: string,
): Promise<Pick<ImportedKey, "public_key" | "certificates">> {
  const readBeside = (ending: string) => readKeyText(path + ending).catch(() => "");
  const [publicKey, certificate] = await Promise.all([readBeside(".pub"), readBeside("-cert.pub")]);
  return {
    public_key: validatePublicKeyFormat(publicKey) ? publicKey : "",
    certificates: checkPublicKeyIsCertificate(certificate) ? [{ certificate }] : [],
  };
}

/** Empty for what cannot be a key file. */
export async function readKeyText(path: string): Promise<string> {
  try {
    return (await readRegularFile(path, LARGEST_KEY_FILE_MB)).toString().trim();
  } catch (error) {
    if (error instanceof UnfitFileError) return "";
    throw error;
  }
}
