import { HardwareKey, type HardwareKeyFields } from "#shared/records/hardware-key.ts";
import type { Reference } from "../relations/reference.ts";
import { EntityRepository } from "./entity-repository.ts";

export class HardwareKeyRepository extends EntityRepository<HardwareKeyFields> {
  getAllHardwareKeys(options?: { local_updated_at?: boolean }): HardwareKey[] {
    return this.getAll(options).map((fields) => new HardwareKey(fields));
  }

  getHardwareKey(reference: Reference): HardwareKey | null {
    const fields = this.get(reference);
    return fields && new HardwareKey(fields);
  }
}
