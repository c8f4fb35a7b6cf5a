/** A key that never leaves the Mac's Secure Enclave. Its public key is OpenSSH text. */
export interface SepKey {
  label: string;
  publicKey: string;
  /** The system asks the user for a fingerprint meanwhile. */
  sign(data: Uint8Array): Promise<Uint8Array>;
  remove(): Promise<unknown>;
}

interface Sep {
  isSupported(): Promise<boolean>;
  generateNewKey(options: { label: string }): Promise<SepKey>;
  fetchAllKeys(): Promise<SepKey[]>;
}

const fail = async () => {
  throw new Error("The Secure Enclave is not supported.");
};

export const sep: Sep = { isSupported: async () => false, generateNewKey: fail, fetchAllKeys: fail };
