import type { IdentityFields } from "#shared/records/identity.ts";
import { vaultKeyOf } from "#shared/records/vault.ts";
import type { Fields } from "../collections/sync-model.ts";
import { EntityRepository } from "./entity-repository.ts";

export class IdentitiesRepository extends EntityRepository<IdentityFields> {
  clearKeyloomModes(): void {
    const inKeyloomMode = this.collection.models.filter((model) => model.get("keyloom_mode"));
    this.unsetAllInArray(inKeyloomMode.toArray(), "keyloom_mode");
  }

  /** Credentials that only work on this device are of no use to the other members of a team. */
  protected override mapEntityToModel(identity: IdentityFields): Fields {
    const fields = super.mapEntityToModel(identity);
    return {
      ...fields,
      password: identity.password ?? "",
      username: identity.username ?? "",
      ...(vaultKeyOf(identity) !== null && { hardware_key: null, keyloom_mode: null }),
    };
  }
}
