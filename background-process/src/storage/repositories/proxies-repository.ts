import type { ProxyFields } from "#shared/records/proxy.ts";
import type { VaultConfig } from "#shared/records/vault.ts";
import type { Reference } from "../reference.ts";
import { EntityRepository, type Moved } from "./entity-repository.ts";

export class ProxiesRepository extends EntityRepository<ProxyFields> {
  unlinkIdentities(identity: Reference, moved: Moved, target: VaultConfig): void {
    this.unsetAllInArray(this.findLeftBehind("identity", identity, moved, target), "identity");
  }
}
