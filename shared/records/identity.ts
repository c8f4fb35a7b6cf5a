import { BaseEntity, type BaseFields, type Init } from "./base-entity.ts";
import { HardwareKey, type HardwareKeyFields } from "./hardware-key.ts";
import { SshKey, type SshKeyFields } from "./ssh-key.ts";

export interface IdentityFields extends BaseFields {
  entityName: "identity";
  /**
   * True: an identity of the keychain, shared by all settings that refer to it. False: the credentials of one
   * settings record alone. Null counts as not visible, but an identity without the flag is never empty.
   */
  is_visible: boolean | null;
  label: string;
  password: string | null;
  ssh_key: SshKeyFields | null;
  /** Stays on this device. */
  hardware_key: HardwareKeyFields | null;
  username: string | null;
  /** When set, logins go through the Keyloom identity service, with passkeys of this type. */
  keyloom_mode: string | null;
}

export class Identity extends BaseEntity<IdentityFields> implements IdentityFields {
  readonly entityName = "identity";
  is_visible: boolean | null;
  label: string;
  password: string | null;
  ssh_key: SshKey | null;
  hardware_key: HardwareKey | null;
  username: string | null;
  keyloom_mode: string | null;

  constructor(fields: Init<IdentityFields> = {}) {
    super(fields);
    this.is_visible = fields.is_visible ?? null;
    this.label = fields.label ?? "";
    this.password = fields.password || null;
    this.ssh_key = fields.ssh_key ? new SshKey(fields.ssh_key) : null;
    this.hardware_key = fields.hardware_key ? new HardwareKey(fields.hardware_key) : null;
    this.username = fields.username || null;
    this.keyloom_mode = fields.keyloom_mode || null;
  }

  get nameInAnalytic() {
    return "Identity";
  }

  get displayLabel(): string {
    return this.label || this.username || "";
  }

  get authMethod(): string {
    const hasKey = this.ssh_key || this.hardware_key;
    if (this.password) return hasKey ? "Auth password and key" : "Auth password";
    return hasKey ? "Auth key" : "No auth method";
  }

  isEmpty(): boolean {
    return isEmptyIdentity(this);
  }

  /** The key stays: the duplicate logs in with the same one. */
  prepareForDuplicate(): this {
    this.local_id = null;
    this.id = null;
    return this;
  }
}

/** Whether the identity has nothing to log in with. The label is ignored. */
export function isEmptyIdentity(
  identity: Pick<
    IdentityFields,
    "is_visible" | "password" | "ssh_key" | "hardware_key" | "username" | "keyloom_mode"
  >,
): boolean {
  return (
    identity.is_visible === false &&
    !identity.password &&
    !identity.ssh_key &&
    !identity.hardware_key &&
    !identity.username &&
    !identity.keyloom_mode
  );
}
