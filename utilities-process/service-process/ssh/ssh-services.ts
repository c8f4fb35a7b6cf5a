import type { SecurityKeyInfo } from "#native/libvellmar/private-key.ts";
import type { ExecAnalytics } from "#shared/connecting/exec-analytics.ts";

/** Signs with the security keys of this machine, one request at a time for the whole program. */
export interface SecurityKeySigner {
  /**
   * Returns the part of the signature that follows the algorithm's name. `onProgress` gets the name of another
   * connection whose signature is ahead, or null.
   */
  fido2Sign(
    info: SecurityKeyInfo & { publicKey: string; data: Uint8Array; pin: string },
    requester: { id: string; name: string },
    onProgress: (name: string | null) => void,
  ): Promise<Uint8Array>;
  /** Withdraws the waiting signature of a connection. */
  removeSign(id: string): Promise<void>;
}

/** What SSH logins need from the process that they run in. */
export interface SshServices {
  execAnalytics: ExecAnalytics;
  securityKeys: SecurityKeySigner;
  /** The default for connections without their own interval; in seconds, 0 is off. */
  getKeepaliveInterval(): number;
}
