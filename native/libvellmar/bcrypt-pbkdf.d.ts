declare module "bcrypt-pbkdf" {
  /** One round: fills the 32 bytes of `out` from the SHA-512 digests of the passphrase and the salt. */
  export function hash(passphrase: Uint8Array, salt: Uint8Array, out: Uint8Array): void;
}
