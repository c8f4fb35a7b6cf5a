import { openPrivateKey } from "#native/libvellmar/private-key.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { ConnectionLogger } from "#shared/connecting/connection-logger.ts";
import type { KeyEntry } from "#shared/connecting/key-selection.ts";
import { type Failure, failureOf } from "#shared/failure.ts";
import { PIN_REQUIRED, TOUCH_REQUIRED } from "#shared/fido/devices.ts";
import { CancelledByUser } from "#shared/fido/errors.ts";
import { explainFidoFailure, WRONG_PIN } from "#shared/fido/explain-failure.ts";
import type { SecurityKeySigner } from "./ssh-services.ts";

/**
 * A connection asks its user nothing once the session is open. A program on the host, such as `ssh`, has to be refused
 * then, or it would wait for ever instead of trying another way to log in.
 */
const ONLY_DURING_LOGIN = "The key can ask for its PIN or a fingerprint only during the login";

/** Requests the signatures for one connection that a device or the platform has to make. */
export class DeviceSignatures {
  #connection: Connection;
  #securityKeys: SecurityKeySigner;
  #flow: string;
  #logger: ConnectionLogger;
  #isWaiting = false;

  constructor(connection: Connection, flow: string, securityKeys: SecurityKeySigner) {
    this.#connection = connection;
    this.#flow = flow;
    this.#securityKeys = securityKeys;
    this.#logger = new ConnectionLogger((line) => connection.delegate.onLogMessage(line));
  }

  /**
   * Returns the part of the signature that follows the algorithm's name; empty if there is no signature. During a login,
   * a security key that has not signed is asked for again until the user goes on without it.
   */
  async sign(key: KeyEntry, data: Uint8Array, { isLogin }: { isLogin: boolean }): Promise<Uint8Array> {
    try {
      return await (key.hardwareKey
        ? this.#askPlatform(key.hardwareKey, data, isLogin)
        : this.#askSecurityKey(key, data, isLogin));
    } catch (error) {
      this.#logger.warning(failureOf(error).message);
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
    isLogin: boolean,
  ): Promise<Uint8Array> {
    if (!isLogin) throw new Error(ONLY_DURING_LOGIN);
    this.#logger.user("Requesting Biometric key usage");
    const options = { flow: this.#flow };
    return this.#connection.delegate.requestSignature(public_key, storage, credentialId ?? "", data, options);
  }

  async #askSecurityKey(key: KeyEntry, data: Uint8Array, isLogin: boolean): Promise<Uint8Array> {
    const { delegate } = this.#connection;
    const { type, publicKey, securityKey } = await openPrivateKey(key.privateKey, key.passphrase);
    if (!securityKey) {
      this.#logger.warning("Skipping a publickey authentication attempt");
      return new Uint8Array();
    }
    if (!isLogin && securityKey.flags & PIN_REQUIRED) throw new Error(ONLY_DURING_LOGIN);
    const info = { ...securityKey, publicKey: `${type} ${publicKey.toString("base64")}`, data };
    let refusal: string | undefined;
    while (true) {
      const pin =
        info.flags & PIN_REQUIRED
          ? await new Promise<string | null>((resolve) => delegate.requestPIN(resolve, refusal))
          : "";
      if (pin === null) return new Uint8Array();
      try {
        return await this.#signWithDevice({ ...info, pin });
      } catch (error) {
        if (!isLogin || error instanceof CancelledByUser) throw error;
        const failure = failureOf<Failure & { pinAttempts?: number }>(error);
        this.#logger.warning(failure.message);
        const reason = explainFidoFailure(failure) ?? `The device has not signed: ${failure.message}.`;
        const isPinWrong = failure.message === WRONG_PIN && failure.pinAttempts !== 0;
        refusal = isPinWrong ? reason : undefined;
        if (!isPinWrong && !(await this.#askForDevice(reason))) return new Uint8Array();
      }
    }
  }

  #askForDevice(reason: string): Promise<boolean> {
    return new Promise((resolve) => this.#connection.delegate.requestSecurityKey(reason, resolve));
  }

  async #signWithDevice(info: Parameters<SecurityKeySigner["fido2Sign"]>[0]): Promise<Uint8Array> {
    const { delegate, displayLabel: name, id } = this.#connection;
    this.#logger.user("Requesting FIDO2 user presence");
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
