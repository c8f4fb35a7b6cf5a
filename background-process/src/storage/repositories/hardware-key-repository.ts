import {
  HardwareKey,
  type HardwareKeyFields,
  SECURE_ENCLAVE_STORAGE_NAME,
  WINDOWS_HELLO_STORAGE_NAME,
} from "#shared/records/hardware-key.ts";
import type { Reference } from "../reference.ts";
import { EntityRepository } from "./entity-repository.ts";

export class HardwareKeyRepository extends EntityRepository<HardwareKeyFields> {
  /** Undefined on platforms without such keys. */
  getNumberOfSepKeys(isSupported: boolean): number | undefined {
    return isSupported ? this.#countIn(SECURE_ENCLAVE_STORAGE_NAME) : undefined;
  }

  getNumberOfWindowsHelloKeys(isSupported: boolean): number | undefined {
    return isSupported ? this.#countIn(WINDOWS_HELLO_STORAGE_NAME) : undefined;
  }

  getAllHardwareKeys(options?: { local_updated_at?: boolean }): HardwareKey[] {
    return this.getAll(options).map((fields) => new HardwareKey(fields));
  }

  getHardwareKey(reference: Reference): HardwareKey | null {
    const fields = this.get(reference);
    return fields && new HardwareKey(fields);
  }

  #countIn(storageName: string): number {
    return this.countOf(({ storage }) => storage === storageName);
  }
}
