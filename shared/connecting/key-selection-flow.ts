/*
 * Follows one login attempt through its keys and chooses the next step after a refusal.
 * `createKeySelectionFlow` picks a flow for the selection; the connecting code then reports key
 * states, server details and the outcome to it, and the flow answers through the delegate's
 * callbacks. The flow and its selection share the same key objects, so a state recorded during the
 * attempt is what `handleError` later reads to decide between another choice of passkeys and a
 * final error.
 */
import type { Host } from "../records/host.ts";
import type { PasskeyEntry } from "../records/keyloom-context.ts";
import { removeKeyloomPasskeyComment } from "../records/passkey-comment.ts";
import type { ConnectionDelegate, ConnectionFailure } from "./connection-delegate.ts";
import { ConnectionLogger } from "./connection-logger.ts";
import type { KeyEntry, KeyFlow, KeySelection } from "./key-selection.ts";

export function createKeySelectionFlow(
  selection: KeySelection,
  callbacks: ConnectionDelegate,
): KeySelectionFlow {
  switch (selection.flow) {
    case "keyloom":
      return new KeyloomKeyFlow(selection, callbacks);
    case "keyloom-biometric":
      return new KeyloomBiometricKeyFlow(selection, callbacks);
    case "keyloom-fido2":
    case "keyloom-recovery-fido2":
      return new KeyloomFido2KeyFlow(selection, callbacks);
    default:
      return new RegularKeyFlow(selection, callbacks);
  }
}

/** Tracks the keys of one attempt, and decides what is left to try when the server has refused them. */
export abstract class KeySelectionFlow {
  readonly flow: KeyFlow;
  /** Whether an encrypted key must be opened before the server asks for it. */
  readonly shouldProcessKeyBeforeConnect: boolean = true;
  /** The keys that are offered to the server. */
  readonly configKeys: KeyEntry[];
  protected readonly selection: KeySelection;
  protected readonly callbacks: ConnectionDelegate;

  constructor(selection: KeySelection, callbacks: ConnectionDelegate) {
    this.flow = selection.flow as KeyFlow;
    this.selection = selection;
    // Filtering keeps references, not copies, so a state set on an offered key also shows in
    // `selection.value`, where `updatedPasskeys` looks it up. Keys that failed earlier are left
    // out here.
    this.configKeys = selection.value.filter(({ state }) => state === "to-use");
    this.callbacks = callbacks;
  }

  /** Records the key's state and returns the key. */
  handleAuthKeyState(index: number, state: "processing" | "failed"): KeyEntry | undefined {
    // The index counts within `configKeys`, not within the whole selection. An index outside it
    // changes nothing and returns undefined.
    const key = this.configKeys[index];
    if (key) key.state = state;
    return key;
  }

  handleConnected(_key: KeyEntry | undefined, _host: Host): void {}

  /** The key that may be added to the forwarded agent. */
  getSshKeyForCallback(_key: KeyEntry | undefined): KeyEntry | undefined {
    return undefined;
  }

  handleAuthInfo(_key: KeyEntry | undefined, _softwareVersion: string): void {}

  /** The server has refused the login. */
  abstract handleError(failure: ConnectionFailure, key: KeyEntry | undefined): void;
}

const WINDOWS_HELLO_OPENSSH_VERSION = 8.2;

class RegularKeyFlow extends KeySelectionFlow {
  override getSshKeyForCallback(key: KeyEntry | undefined): KeyEntry | undefined {
    return key;
  }

  override handleAuthInfo(key: KeyEntry | undefined, softwareVersion: string): void {
    // "SSH-2.0-OpenSSH_for_Windows_8.1" yields "8.1", which is below 8.2 and leads to the warning.
    // Servers other than OpenSSH yield no version and are passed over.
    const [, version] = /OpenSSH_(?:for_Windows_)?(\d+\.\d+)/.exec(softwareVersion) ?? [];
    if (!key?.hardwareKey?.isWindowsHello() || !version || Number(version) >= WINDOWS_HELLO_OPENSSH_VERSION)
      return;
    // Only a log line: the attempt goes on with the key.
    new ConnectionLogger((line) => this.callbacks.onLogMessage(line)).warning(
      `Windows Hello keys require OpenSSH 8.2+, '${version}' was detected`,
    );
  }

  /**
   * A regular selection holds at most one key, so nothing is left to try and the failure is
   * reported directly.
   */
  handleError(failure: ConnectionFailure): void {
    this.callbacks.onError(failure);
  }
}

abstract class PasskeyFlow extends KeySelectionFlow {
  override handleAuthKeyState(index: number, state: "processing" | "failed"): KeyEntry | undefined {
    // Tied to the first key, so moving on to the later keys does not announce Keyloom again.
    if (index === 0 && state === "processing") this.callbacks.connectingWithKeyloom();
    return super.handleAuthKeyState(index, state);
  }

  override handleConnected(key: KeyEntry | undefined, host: Host): void {
    // Nothing is reported when the login used no key or one that matches none of the passkeys.
    const entry = key && this.selection.passkeys.find((entry) => isKeyOf(entry, key));
    if (entry) this.callbacks.connectedWithKeyloomPasskey(entry.passkey, host);
  }

  /** The passkeys with their states in this attempt. */
  protected get updatedPasskeys(): PasskeyEntry[] {
    // Returns copies and leaves the selection untouched. A passkey whose key is "unused", or has
    // no key in the selection, becomes "to-use" so that it counts as still available; "processing"
    // and "failed" are kept.
    return this.selection.passkeys.map((entry) => {
      const state = this.selection.value.find((key) => isKeyOf(entry, key))?.state;
      return { ...entry, state: !state || state === "unused" ? "to-use" : state };
    });
  }
}

class KeyloomKeyFlow extends PasskeyFlow {
  override readonly shouldProcessKeyBeforeConnect = false;

  /**
   * Remaining regular passkeys come first, then the security passkeys, then the error. With states
   * "failed" and "unused" the second is still left, so the user is asked to choose again and the
   * failure carries a count of 1.
   */
  handleError(failure: ConnectionFailure): void {
    const { securityPasskeys, shouldSkipSecurityPasskeys } = this.selection;
    const passkeys = this.updatedPasskeys;
    const counted = withFailedCount(failure, passkeys);
    const isLeft = passkeys.some(({ state }) => state === "to-use");
    if (isLeft) this.callbacks.chooseKeyloomRegularPasskeys(passkeys, counted);
    else if (passkeys.length > 0 && securityPasskeys.length > 0 && !shouldSkipSecurityPasskeys)
      this.callbacks.chooseKeyloomSecurityPasskeys(securityPasskeys, failure, passkeys);
    else this.callbacks.onError(counted);
  }
}

class KeyloomBiometricKeyFlow extends PasskeyFlow {
  override readonly shouldProcessKeyBeforeConnect = false;

  handleError(failure: ConnectionFailure): void {
    const passkeys = this.updatedPasskeys;
    // After a single tried key the user is sent on to the security passkeys, even if other
    // biometric ones remain. If none was tried, the error is reported instead.
    const hasTried = passkeys.some(({ state }) => state !== "to-use");
    const { securityPasskeys } = this.selection;
    if (hasTried && securityPasskeys.length > 0)
      this.callbacks.chooseKeyloomSecurityPasskeys(securityPasskeys, failure, passkeys);
    else this.callbacks.onError(withFailedCount(failure, passkeys));
  }
}

/**
 * Here the selection's passkeys are the security passkeys themselves. A refusal marks the one just
 * used and asks again, without ever ending in `onError`; the empty list says that no regular
 * passkeys belong to this step.
 */
class KeyloomFido2KeyFlow extends PasskeyFlow {
  handleError(failure: ConnectionFailure, key: KeyEntry | undefined): void {
    const passkeys = this.selection.passkeys.map((entry) =>
      key && isKeyOf(entry, key) ? { ...entry, state: key.state } : entry,
    );
    this.callbacks.chooseKeyloomSecurityPasskeys(passkeys, failure, []);
  }
}

/**
 * A passkey's public key may carry a comment, while key entries made from passkeys are stored
 * without it, so it is removed before comparing.
 */
const isKeyOf = ({ passkey }: PasskeyEntry, { publicKey }: KeyEntry) =>
  removeKeyloomPasskeyComment(passkey.public_key) === publicKey;

/**
 * Counts only "failed", so "failed", "failed", "to-use" gives 2. The original failure object is
 * not changed.
 */
function withFailedCount(failure: ConnectionFailure, passkeys: PasskeyEntry[]): ConnectionFailure {
  return { ...failure, numberOfFailedKeyloomKeys: passkeys.filter(({ state }) => state === "failed").length };
}
