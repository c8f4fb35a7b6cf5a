import type { HardwareKey } from "./hardware-key.ts";
import { Identity, isEmptyIdentity } from "./identity.ts";
import {
  type Levels,
  MergedEntity,
  type MergedValue,
  notFound,
  type SettingSource,
} from "./merged-entity.ts";
import type { SshKey } from "./ssh-key.ts";

/** What to log in with beside the password. */
type AuthMethod =
  | { type: "keyloomId"; keyloom_mode: string }
  | { type: "hardwareKey"; hardware_key: HardwareKey }
  | { type: "sshKey"; ssh_key: SshKey }
  | { type: "none" };

/**
 * The effective credentials of a host or group. A keychain identity is used as a whole and hides everything above
 * it; an identity that belongs to a single record is completed from the parent groups.
 */
export class MergedIdentity extends MergedEntity {
  readonly #configName: "ssh_config" | "telnet_config";

  constructor(levels: Levels, configName: "ssh_config" | "telnet_config") {
    super(levels);
    this.#configName = configName;
  }

  /** The record's own credentials. */
  get current(): Identity | null {
    return this.#identityOf(0);
  }

  /** The effective credentials of the parent group. */
  get parent(): MergedIdentity | null {
    return this.parentLevels && new MergedIdentity(this.parentLevels, this.#configName);
  }

  getMergedValue<Value>(
    pick: (identity: Identity) => Value,
    { skipNotVisible = false } = {},
  ): MergedValue<NonNullable<Value>> {
    for (let index = 0; index < this.levels.length; index++) {
      const identity = this.#identityOf(index);
      // Skip before reading, so that inheritance does not depend on whether a host's own identity is stored yet.
      const value = identity && (identity.is_visible || !skipNotVisible) ? pick(identity) : null;
      if (this.shouldTakeValueFromParent(identity, this.#identityOf(index + 1), value)) continue;
      // This level decides, even if it has no value.
      const source = index === 0 ? "me" : "parent";
      return value
        ? { value, source, associatedEntity: this.levels[index]! }
        : { value: null, source, associatedEntity: null };
    }
    return notFound;
  }

  /** On each level the identity service comes first, then a hardware key, then an SSH key. */
  getAuthMethod(): MergedValue<AuthMethod> & { value: AuthMethod } {
    for (let index = 0; index < this.levels.length; index++) {
      const identity = this.#identityOf(index);
      const value = identity && ownAuthMethod(identity);
      if (value)
        return { value, source: index === 0 ? "me" : "parent", associatedEntity: this.levels[index]! };
      if (!this.shouldTakeValueFromParent(identity, this.#identityOf(index + 1), null)) break;
    }
    return { value: { type: "none" }, source: "me", associatedEntity: this.associatedEntity };
  }

  /** Whether a level inherits a value from the level above. `parent` is that level's identity, if it has one. */
  shouldTakeValueFromParent(current: Identity | null, parent: Identity | null, value: unknown): boolean {
    if (value || current?.is_visible) return false;
    // Partial credentials are never mixed with a keychain identity directly above.
    return !current || !parent?.is_visible || current.isEmpty();
  }

  /** The keychain identity in effect; none when the credentials belong to a host or group. */
  get id(): number | null {
    return this.getMergedValue(({ id }) => id, { skipNotVisible: true }).value;
  }

  get local_id(): number | null {
    return this.getMergedValue(({ local_id }) => local_id, { skipNotVisible: true }).value;
  }

  get updated_at(): string | null {
    return this.getMergedValue(({ updated_at }) => updated_at, { skipNotVisible: true }).value;
  }

  get is_visible(): boolean {
    return this.getMergedValue(({ is_visible }) => is_visible, { skipNotVisible: true }).value ?? false;
  }

  get label(): string {
    return this.getMergedValue(({ label }) => label).value ?? "";
  }

  get username(): string {
    return this.getMergedValue(({ username }) => username).value ?? "";
  }

  get password(): string {
    return this.getMergedValue(({ password }) => password).value ?? "";
  }

  get keyloom_mode(): string | null {
    const { value } = this.getAuthMethod();
    return value.type === "keyloomId" ? value.keyloom_mode : null;
  }

  get hardware_key(): HardwareKey | null {
    const { value } = this.getAuthMethod();
    return value.type === "hardwareKey" ? value.hardware_key : null;
  }

  get ssh_key(): SshKey | null {
    const { value } = this.getAuthMethod();
    return value.type === "sshKey" ? value.ssh_key : null;
  }

  get merged_keyloom_mode(): boolean {
    return this.#isInherited("keyloom_mode");
  }

  get merged_ssh_key(): boolean {
    return this.#isInherited("ssh_key");
  }

  get merged_username(): boolean {
    return this.#isInherited("username");
  }

  get merged_password(): boolean {
    return this.#isInherited("password");
  }

  get usernameSource(): SettingSource {
    return this.getMergedValue(({ username }) => username).source;
  }

  get hasSharedCredentials(): boolean {
    return this.credentialsMode === "credentials_sharing";
  }

  isEmpty(): boolean {
    return isEmptyIdentity(this);
  }

  asIdentity(): Identity {
    return new Identity({
      local_id: this.local_id,
      id: this.id,
      label: this.label,
      is_visible: this.is_visible,
      updated_at: this.updated_at,
      is_shared: this.current?.is_shared,
      local_updated_at: this.getMergedValue(({ local_updated_at }) => local_updated_at).value,
      username: this.username,
      password: this.password,
      ...this.getAuthMethod().value,
    });
  }

  #identityOf(index: number): Identity | null {
    return this.levels[index]?.[this.#configName]?.identity ?? null;
  }

  #isInherited(name: "keyloom_mode" | "hardware_key" | "ssh_key" | "username" | "password"): boolean {
    return this.getMergedValue((identity) => identity[name]).source === "parent";
  }
}

function ownAuthMethod({ keyloom_mode, hardware_key, ssh_key }: Identity): AuthMethod | null {
  if (keyloom_mode) return { type: "keyloomId", keyloom_mode };
  if (hardware_key) return { type: "hardwareKey", hardware_key };
  return ssh_key && { type: "sshKey", ssh_key };
}
