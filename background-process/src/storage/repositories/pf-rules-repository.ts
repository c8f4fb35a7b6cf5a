import type { PortForwardingRuleFields } from "#shared/records/port-forwarding-rule.ts";
import type { VaultConfig } from "#shared/records/vault.ts";
import type { Reference } from "../reference.ts";
import { EntityRepository, type Moved } from "./entity-repository.ts";

export class PfRulesRepository extends EntityRepository<PortForwardingRuleFields> {
  /** Whether rules that stay behind would run through a host that has moved to another vault. */
  isHostUsed(host: Reference, moved: Moved, target: VaultConfig): boolean {
    return this.findLeftBehind("host", host, moved, target).length > 0;
  }
}
