import { openPrivateKey } from "#native/libvellmar/private-key.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { ConnectionLogger } from "#shared/connecting/connection-logger.ts";
import type { KeyEntry } from "#shared/connecting/key-selection.ts";
import { PIN_REQUIRED, TOUCH_REQUIRED } from "#shared/fido/devices.ts";
import { explainFidoFailure, WRONG_PIN } from "#shared/fido/explain-failure.ts";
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

  /**
   * Returns the part of the signature that follows the algorithm's name; empty if there is no signature. `onFailure`
   * gets the reason in words for the user, if they can do something about it.
   */
  async sign(
    key: KeyEntry,
    data: Uint8Array,
    onFailure: (reason: string) => void = () => {},
  ): Promise<Uint8Array> {
    const logger = new ConnectionLogger((line) => this.#connection.delegate.onLogMessage(line));
    try {
      return await (key.hardwareKey
        ? this.#askPlatform(key.hardwareKey, data, logger)
        : this.#askSecurityKey(key, data, logger));
    } catch (error) {
      const failure = error as Error & { pinAttempts?: number };
      logger.warning(failure.message);
      const reason = explainFidoFailure(failure);
      if (reason) onFailure(reason);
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
    let refusal: string | undefined;
    while (true) {
      const pin = securityKey.flags & PIN_REQUIRED ? await this.#askPin(refusal) : "";
      logger.user("Requesting FIDO2 user presence");
      const info = { ...securityKey, publicKey: `${type} ${publicKey.toString("base64")}`, data, pin };
      try {
        return await this.#signWithDevice(info);
      } catch (error) {
        const failure = error as Error & { pinAttempts?: number };
        if (failure.message !== WRONG_PIN || !failure.pinAttempts) throw error;
        logger.warning(failure.message);
        refusal = explainFidoFailure(failure);
      }
    }
  }

  #askPin(refusal: string | undefined): Promise<string> {
    return new Promise((resolve) => this.#connection.delegate.requestPIN(resolve, refusal));
  }

  async #signWithDevice(info: Parameters<SecurityKeySigner["fido2Sign"]>[0]): Promise<Uint8Array> {
    const { delegate, displayLabel: name, id } = this.#connection;
    delegate.requestSKPresence((info.flags & TOUCH_REQUIRED) !== 0);
    this.#isWaiting = true;
    try {
      return await this.#securityKeys.fido2Sign(info, { id, name }, (busyWith) =>
        delegate.updateSKPresence(busyWith),
      );
    } finally {
      this.#isWaiting = false;
    }
  }
}
