import type { Init } from "./base-entity.ts";
import type { CopiedRecord } from "./copied-record.ts";
import { type HostReferenceFields, replaceReference } from "./host-reference.ts";
import { LegacyHostChain, type LegacyHostChainFields } from "./legacy-host-chain.ts";
import { SshConfig, type SshConfigFields } from "./ssh-config.ts";

export interface SshConfigHostChainFields extends LegacyHostChainFields {
  sshConfig: SshConfigFields | null;
  isModified: boolean;
}

/** A host chain with the settings that own it, as it is stored and moved between vaults. */
export class SshConfigHostChain extends LegacyHostChain implements SshConfigHostChainFields {
  sshConfig: SshConfig | null;
  /**
   * Set when a host was replaced by a copy with another local id. It is never taken from the constructor's fields.
   */
  isModified = false;

  constructor(fields: Init<SshConfigHostChainFields> = {}) {
    super(fields);
    this.sshConfig = fields.sshConfig ? new SshConfig(fields.sshConfig) : null;
  }

  override clone(patch?: Init<SshConfigHostChainFields>): this {
    return super.clone(patch);
  }

  replaceHostInChain(pair: CopiedRecord<HostReferenceFields>): void {
    const hosts = replaceReference(this.hosts_chain, pair);
    if (!hosts) return;
    this.hosts_chain = hosts;
    if (pair.copy.local_id !== pair.original.local_id) this.isModified = true;
  }
}
