import type { ProxyFields } from "#shared/records/proxy.ts";
import type { VaultConfig } from "#shared/records/vault.ts";
import type { Reference } from "../reference.ts";
import { EntityRepository, type Moved } from "./entity-repository.ts";

export class ProxiesRepository extends EntityRepository<ProxyFields> {
  /** Whether proxies that stay behind would use an identity that has moved to another vault. */
  usesIdentity(identity: Reference, moved: Moved, target: VaultConfig): boolean {
    return this.findLeftBehind("identity", identity, moved, target).length > 0;
  }

  unlinkIdentities(identity: Reference, moved: Moved, target: VaultConfig): void {
    this.unsetAllInArray(this.findLeftBehind("identity", identity, moved, target), "identity");
  }
}
