import { BaseEntity, type BaseFields, type Init } from "./base-entity.ts";
import { applyVaultConfig, PERSONAL_VAULT_TARGET_STATE, type VaultConfig } from "./vault.ts";

export interface KnownHostFields extends BaseFields {
  entityName: "knownHost";
  /** The marker of a `known_hosts` line, such as the one of a revoked key. */
  marker: string;
  hostnames: string;
  /** The key as it appears in a `known_hosts` line: its type and its data. */
  key: string;
  comment: string;
}

interface CheckedHostKey {
  host: string;
  port: number;
  pubKey: string;
  /** Whether the user may change the vault that holds the host. */
  canEditHost: boolean;
}

/** A host key that the user accepted: one line of a `known_hosts` file. */
export class KnownHost extends BaseEntity<KnownHostFields> implements KnownHostFields {
  readonly entityName = "knownHost";
  marker: string;
  hostnames: string;
  key: string;
  comment: string;

  constructor(fields: Init<KnownHostFields> = {}) {
    super(fields);
    this.marker = fields.marker ?? "";
    this.hostnames = fields.hostnames ?? "";
    this.key = fields.key ?? "";
    this.comment = fields.comment ?? "";
  }

  static buildHostName(address: string, port: number | string): string {
    return port === 22 ? address : `[${address}]:${port}`;
  }

  /** The key goes into the host's vault, or into the personal one when the user may not write there. */
  static createFromConnection(
    { host, port, pubKey, canEditHost }: CheckedHostKey,
    connection: { host: VaultConfig },
  ): KnownHost {
    return new KnownHost({
      ...(canEditHost ? applyVaultConfig(connection.host) : PERSONAL_VAULT_TARGET_STATE),
      hostnames: KnownHost.buildHostName(host, port),
      key: pubKey,
    });
  }

  get nameInAnalytic() {
    return "KnownHost";
  }

  /** The marker is left out. Code that checks a key must read it from the record, or a revoked key would pass. */
  toOpenSshFormat(): string {
    return `${this.hostnames} ${this.key}`;
  }

  isEqual(other: Pick<KnownHostFields, "hostnames" | "marker" | "key" | "comment">): boolean {
    return (
      this.hostnames === other.hostnames &&
      this.marker === other.marker &&
      this.key === other.key &&
      this.comment === other.comment
    );
  }
}
