import { openPrivateKey } from "#native/libvellmar/private-key.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { ConnectionLogger } from "#shared/connecting/connection-logger.ts";
import type { KeyEntry } from "#shared/connecting/key-selection.ts";
import type { SecurityKeySigner } from "./ssh-services.ts";

/** Requests the signatures for one connection that a device or the platform has to make. */
export class DeviceSignatures {
  #connection: Connection;
  #securityKeys: SecurityKeySigner;
  #flow: string;
  #isWaiting = false;

  constructor(connection: Connection, flow: string, securityKeys: SecurityKeySigner) {
    this.#connection = connection;
    this.#flow = flow;
    this.#securityKeys = securityKeys;
  }

  /** Returns the part of the signature that follows the algorithm's name; empty if there is no signature. */
  async sign(key: KeyEntry, data: Uint8Array): Promise<Uint8Array> {
    const logger = new ConnectionLogger((line) => this.#connection.delegate.onLogMessage(line));
    try {
      return await (key.hardwareKey
        ? this.#askPlatform(key.hardwareKey, data, logger)
        : this.#askSecurityKey(key, data, logger));
    } catch (error) {
      logger.warning((error as Error).message);
      return new Uint8Array();
    }
  }

  /** The user should not be asked to touch a key for a login that has ended. */
  withdraw(): void {
    if (this.#isWaiting) void this.#securityKeys.removeSign(this.#connection.id).catch(() => {});
  }

  #askPlatform(
    { public_key, storage, credentialId }: NonNullable<KeyEntry["hardwareKey"]>,
    data: Uint8Array,
    logger: ConnectionLogger,
  ): Promise<Uint8Array> {
    logger.user("Requesting Biometric key usage");
    const options = { flow: this.#flow };
    return this.#connection.delegate.requestSignature(public_key, storage, credentialId ?? "", data, options);
  }

  async #askSecurityKey(key: KeyEntry, data: Uint8Array, logger: ConnectionLogger): Promise<Uint8Array> {
    const { type, publicKey, securityKey } = await openPrivateKey(key.privateKey, key.passphrase);
    if (!securityKey) {
      logger.warning("Skipping a publickey authentication attempt");
      return new Uint8Array();
    }
    const { delegate, displayLabel: name, id } = this.#connection;
    const pin =
      securityKey.flags & PIN_REQUIRED
        ? await new Promise<string>((resolve) => delegate.requestPIN(resolve))
        : "";
    logger.user("Requesting FIDO2 user presence");
    delegate.requestSKPresence((securityKey.flags & TOUCH_REQUIRED) !== 0);
    this.#isWaiting = true;
    try {
      return await this.#securityKeys.fido2Sign(
        { ...securityKey, publicKey: `${type} ${publicKey.toString("base64")}`, data, pin },
        { id, name },
        (busyWith) => delegate.updateSKPresence(busyWith),
      );
    } finally {
      this.#isWaiting = false;
    }
  }
}

const TOUCH_REQUIRED = 1;
const PIN_REQUIRED = 4;
