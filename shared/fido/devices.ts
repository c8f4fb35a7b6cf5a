import type { KeyPairTexts, KeyProtection } from "../records/key-types.ts";

/** The flags of a key on a security key. */
export const TOUCH_REQUIRED = 1;
export const PIN_REQUIRED = 4;

/** The message of every call that finds no libfido2 on the machine. */
export const FIDO2_LIBRARY_MISSING = "libfido2 is not installed";

export interface Fido2DeviceDetails {
  pinProtection: "set" | "unset" | "unsupported";
  /** How often the PIN may still be wrong. */
  pinAttempts?: number;
}

/** A security key that is plugged in. It has its details once they have been read. */
export interface Fido2Device extends Partial<Fido2DeviceDetails> {
  path: string;
  manufacturer: string;
  product: string;
}

export interface CredentialOptions {
  /** Without it, the installation's application id is taken. */
  application?: string;
  user: string;
  /** Whether every signature needs a touch. */
  isUserPresence: boolean;
  /** Whether every signature needs the PIN. */
  isPIN: boolean;
  /** Unlocks the device; empty if it has none. */
  pin: string;
}

/** A credential that a device has made. */
export interface SkKeyInfo {
  /** In SSH's wire format, which ends with the application id. */
  publicKey: Uint8Array;
  keyHandle: Uint8Array;
  flags: number;
}

/** What the FIDO process does for a client besides signing. Closing the link cancels a touch that is awaited. */
export interface Fido2Module {
  getDevicesInfo(): Fido2Device[];
  getDetailedDeviceInfo(path: string): Promise<Fido2DeviceDetails>;
  generate(path: string, options: CredentialOptions): Promise<SkKeyInfo>;
  convertSkKeyInfoToSshKey(info: SkKeyInfo, protection: KeyProtection): Promise<KeyPairTexts>;
}
