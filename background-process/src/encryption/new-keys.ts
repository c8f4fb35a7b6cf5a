import { utils } from "#native/libvellmar/crypto.ts";
import { type CryptoError, orRaise } from "./crypto-error.ts";
import { KeyPairCryptor, type PasswordCredentials, PasswordCryptor } from "./key-cryptors.ts";
import type { Keyset } from "./key-server.ts";
import type { KeyPairText } from "./vault-cryptors.ts";

const toBase64 = (bytes: Uint8Array) => Buffer.from(bytes).toString("base64");

/** A new key pair and personal key, encrypted for storage on the server. Throws a `CryptoError`. */
export async function makeKeyset(password: PasswordCredentials): Promise<Keyset> {
  const { publicKey, privateKey } = utils.generateKeyPair();
  const keyPair = { publicKey: toBase64(publicKey), privateKey: toBase64(privateKey) };
  const passwordCryptor = await PasswordCryptor.create(password);
  return {
    public_key: keyPair.publicKey,
    encrypted_private_key: orRaise(passwordCryptor.encrypt(keyPair.privateKey)),
    encrypted_personal_key: orRaise(makeVaultKey(keyPair)),
  };
}

/** A new key that only the owner of the key pair can decrypt. */
export function makeVaultKey(owner: KeyPairText): string | CryptoError {
  return new KeyPairCryptor(owner).encrypt(toBase64(utils.generateEncryptionKey()));
}
