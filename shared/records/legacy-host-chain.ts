import { BaseEntity, type BaseFields, type Init } from "./base-entity.ts";
import { HostReference, type HostReferenceFields } from "./host-reference.ts";

export interface LegacyHostChainFields extends BaseFields {
  entityName: "hostChain";
  /** The jump hosts, in the order of connection. */
  hosts_chain: HostReferenceFields[];
}

export class LegacyHostChain extends BaseEntity<LegacyHostChainFields> implements LegacyHostChainFields {
  readonly entityName = "hostChain";
  hosts_chain: HostReference[];

  constructor(fields: Init<LegacyHostChainFields> = {}) {
    super(fields);
    this.hosts_chain = fields.hosts_chain?.map((host) => new HostReference(host)) ?? [];
  }

  get nameInAnalytic() {
    return "HostChain";
  }

  get displayLabel(): string {
    return this.hosts_chain.map(({ displayLabel }) => displayLabel).join(" -> ");
  }

  prepareForDuplicate(): void {
    this.local_id = null;
    this.id = null;
  }
}
