import { orRaise } from "../../encryption/crypto-error.ts";
import type { Cryptor } from "../../encryption/cryptor.ts";
import type { Database } from "../database/database.ts";
import { SealedLocalRepository } from "./local-repository.ts";

/** The SSH key pair of this device, in the form in which the service knows it. */
interface PersonalDeviceKeyPair {
  local_id?: number;
  [field: string]: unknown;
}

/** The private key is as sensitive as a password, so everything but the row's id is encrypted. */
export class PersonalDeviceKeyPairRepository extends SealedLocalRepository<PersonalDeviceKeyPair> {
  constructor(database: Database) {
    super(database, "personalDeviceKeyPair", [
      { version: 1, tables: { personalDeviceKeyPair: "++local_id, &local_id" } },
    ]);
  }

  protected override seal({ local_id, ...record }: PersonalDeviceKeyPair, cryptor: Cryptor) {
    const sealed = orRaise(cryptor.encrypt(JSON.stringify(record)));
    return local_id ? { local_id, sealed } : { sealed };
  }

  protected override open({ local_id, sealed }: PersonalDeviceKeyPair, cryptor: Cryptor) {
    return { ...JSON.parse(orRaise(cryptor.decrypt(sealed as string))), local_id };
  }
}
