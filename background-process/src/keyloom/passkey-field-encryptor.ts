/*
 * Encrypts or decrypts just the secret fields of a passkey and leaves the others as they are. The
 * public methods choose the operation and the list of fields, and `#apply` does the work for them.
 */
import { SafeToLogError } from "#shared/errors.ts";
import type { LocalPasskey, SecurityPasskey } from "#shared/records/keyloom-data.ts";
import type { Cryptor } from "../encryption/cryptor.ts";

const deviceSecrets = ["private_key", "credential_id"] as const;
const securityKeySecrets = ["metadata"] as const;

/** Seals and opens the secret fields of passkeys with this device's key. Each method returns a copy, or throws. */
export class PasskeyFieldEncryptor {
  readonly #cryptor: Cryptor;

  constructor(cryptor: Cryptor) {
    this.#cryptor = cryptor;
  }

  encryptDeviceBoundPasskey = (passkey: LocalPasskey) => this.#apply("encrypt", passkey, deviceSecrets);
  decryptDeviceBoundPasskey = (passkey: LocalPasskey) => this.#apply("decrypt", passkey, deviceSecrets);
  encryptSecurityKeyBoundPasskey = (passkey: SecurityPasskey) =>
    this.#apply("encrypt", passkey, securityKeySecrets);
  decryptSecurityKeyBoundPasskey = (passkey: SecurityPasskey) =>
    this.#apply("decrypt", passkey, securityKeySecrets);

  #apply<Field extends string, Passkey extends { [Name in Field]?: string }>(
    operation: "encrypt" | "decrypt",
    passkey: Passkey,
    fields: readonly Field[],
  ): Passkey {
    const changed = fields.flatMap((field) => {
      const value: string | undefined = passkey[field];
      // An empty or missing field stays as it is: a passkey with an empty `private_key` gets only
      // its `credential_id` sealed.
      if (!value) return [];
      const result = this.#cryptor[operation](value);
      // One field that fails stops the whole passkey, so no half-converted copy is returned. The
      // message names the field and not its value.
      if (typeof result !== "string") throw new SafeToLogError(`Can not ${operation} ${field} field value`);
      return [[field, result]];
    });
    return { ...passkey, ...Object.fromEntries(changed) };
  }
}
