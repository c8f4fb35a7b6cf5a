import type { Init } from "./base-entity.ts";
import { buildEntityLocalPath } from "./local-path.ts";

const ENTITY_HARDWARE_KEY = "hardwareKey";

/** Where the platform keeps a hardware key: the value of its `storage`. */
export const SECURE_ENCLAVE_STORAGE_NAME = "Secure Enclave";
export const WINDOWS_HELLO_STORAGE_NAME = "Windows Hello";

export interface HardwareKeyFields {
  entityName: typeof ENTITY_HARDWARE_KEY;
  local_id: number | null;
  id: number | null;
  updated_at: string | null;
  label: string;
  public_key: string;
  storage: string;
  /** The platform's name of the key, by which a signature is asked for. */
  credentialId: string | null;
  is_shared: false;
  local_updated_at: Date | null;
}

/** A key that the platform holds and signs with, but never reveals. It cannot leave the personal vault. */
export class HardwareKey implements HardwareKeyFields {
  readonly entityName = ENTITY_HARDWARE_KEY;
  local_id: number | null;
  id: number | null;
  updated_at: string | null;
  label: string;
  public_key: string;
  storage: string;
  credentialId: string | null;
  readonly is_shared = false;
  local_updated_at: Date | null;

  constructor(fields: Omit<Init<HardwareKeyFields>, "is_shared"> = {}) {
    this.local_id = fields.local_id ?? null;
    this.id = fields.id ?? null;
    this.updated_at = fields.updated_at ?? null;
    this.label = fields.label ?? "";
    this.public_key = fields.public_key ?? "";
    this.storage = fields.storage ?? "";
    this.credentialId = fields.credentialId ?? null;
    this.local_updated_at = fields.local_updated_at || null;
  }

  get entityLocalPath(): string {
    return buildEntityLocalPath(this.entityName, this.local_id);
  }

  get type() {
    return "Type ECDSA";
  }

  get nameInAnalytic() {
    return this.isWindowsHello() ? "WindowsHelloKey" : "SEPKey";
  }

  isSep(): boolean {
    return this.storage === SECURE_ENCLAVE_STORAGE_NAME;
  }

  isWindowsHello(): boolean {
    return this.storage === WINDOWS_HELLO_STORAGE_NAME;
  }

  clone(patch: Omit<Init<HardwareKeyFields>, "is_shared"> = {}): HardwareKey {
    return new HardwareKey({ ...this, ...patch });
  }
}
