import type { Init } from "./base-entity.ts";
import { LegacyHostChain, type LegacyHostChainFields } from "./legacy-host-chain.ts";
import { SshConfig, type SshConfigFields } from "./ssh-config.ts";

export interface SshConfigHostChainFields extends LegacyHostChainFields {
  sshConfig: SshConfigFields | null;
}

/** A host chain with the settings that own it, as it is stored and moved between vaults. */
export class SshConfigHostChain extends LegacyHostChain implements SshConfigHostChainFields {
  sshConfig: SshConfig | null;

  constructor(fields: Init<SshConfigHostChainFields> = {}) {
    super(fields);
    this.sshConfig = fields.sshConfig ? new SshConfig(fields.sshConfig) : null;
  }

  override clone(patch?: Init<SshConfigHostChainFields>): this {
    return super.clone(patch);
  }
}
