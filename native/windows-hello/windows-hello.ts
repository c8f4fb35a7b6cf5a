import { WindowsHelloUnavailable } from "#shared/fido/errors.ts";

export interface WindowsHelloKey {
  /** In base64. */
  credentialId: string;
  /** In OpenSSH's form. */
  publicKey: string;
}

/** Keys that never leave Windows Hello. A prompt that the user dismisses rejects with `CancelledByUser`. */
interface WindowsHello {
  isAvailable(): Promise<boolean>;
  createKey(label: string): Promise<WindowsHelloKey>;
  listCredentialIds(): Promise<string[]>;
  removeKey(credentialId: string): Promise<void>;
  sign(data: Uint8Array, credentialId: string): Promise<Uint8Array>;
}

const fail = async () => {
  throw new WindowsHelloUnavailable("Webauthn Platform Authenticator not available");
};

export const windowsHello: WindowsHello = {
  isAvailable: async () => false,
  createKey: fail,
  listCredentialIds: fail,
  removeKey: fail,
  sign: fail,
};
