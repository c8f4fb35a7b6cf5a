import type { HardwareKey } from "../records/hardware-key.ts";
import type { Host } from "../records/host.ts";
import type { PasskeyEntry } from "../records/keyloom-context.ts";
import type { PasskeyRecord } from "../records/passkey-types.ts";
import type { SshKey } from "../records/ssh-key.ts";
import type { Connection } from "./connection.ts";

/**
 * The callbacks through which connecting code asks the user and reports progress. Each `answer` is called once with
 * the user's reply, however long that takes. `refusal` tells the user why the question comes: what the server or a device
 * has refused before it. A session ends in exactly one of `onDisconnect`, `onError` or a choice of passkeys.
 */
export interface ConnectionDelegate {
  /** The session ended on purpose; a cancellation has the reason "Forced to close by user". */
  onDisconnect(reason?: string): void;
  /** Kept for callers that still implement it; nothing here calls it. */
  onClosed(message?: string): void;
  /** The attempt failed, or the session ended unexpectedly. */
  onError(failure: ConnectionFailure): void;
  /** The recording is complete. With a reason it had to end early, and the session itself goes on. */
  onSessionLogFinishedWriting(failure?: string): void;
  hostVerifier(
    server: ServerAddress,
    checkResult: HostKeyCheckResult,
    hashedKey: string,
    pubKey: string,
    keyType: string,
    answer: (isAccepted: boolean) => void,
  ): void;
  requestKeyboardInteractive(
    name: string,
    instruction: string,
    interruptibleWithPublickey: boolean,
    prompts: KeyboardInteractivePrompt[],
    onContinue: (answers: KeyboardInteractiveAnswer[]) => void,
    onCancel: () => void,
    refusal?: string,
  ): void;
  /** Signs with a key that only the window can reach. */
  requestSignature(
    publicKey: string,
    storage: string,
    credentialId: string,
    data: Uint8Array,
    options: SignatureOptions,
  ): Promise<Uint8Array>;
  /** Rejects when the user cancels. */
  askUserNecessaryFields(host: Host): Promise<Host>;
  /** With `prompt` it is the server that asks, in these words; otherwise a key has to be opened. */
  requestPassphrase(answer: (passphrase: string) => void, prompt?: string, refusal?: string): void;
  handleHostChainConnection(connection: Connection): void;
  onLogMessage(line: string): void;
  requestSKPresence(isTouchRequired: boolean): void;
  /** The security key is busy with the connection of this name; `null` once it is free. */
  updateSKPresence(name: string | null): void;
  /** Null goes on without the security key. */
  requestPIN(answer: (pin: string | null) => void, refusal?: string): void;
  /** A security key has not signed, for this reason. Without another try, the login goes on without it. */
  requestSecurityKey(reason: string, answer: (isTriedAgain: boolean) => void): void;
  onHostOSDetected(os: string | null): void;
  requestChooseKey(answer: (choice?: KeyChoice | null) => void, refusal?: string): void;
  requestAuthMethod(
    methods: string[],
    answer: (method: AuthMethodAnswer, preselectedKey?: KeyChoice | null) => void,
    refusal?: string,
  ): void;
  requestDiscoverableSKKeys(keys: DiscoverableKey[], answer: (key: DiscoverableKey) => void): void;
  /** Tells what has become of the answers that the user has given since the last such report. */
  onAnswersJudged(verdict: AnswerVerdict): void;
  /** The server has been silent for long. It may wait for its user, as its notes in the log say if it has sent any. */
  onUserAwaited(hasNotes: boolean): void;
  connectingWithKeyloom(): void;
  chooseKeyloomRegularPasskeys(passkeys: PasskeyEntry[], failure: ConnectionFailure): void;
  chooseKeyloomSecurityPasskeys(
    passkeys: PasskeyEntry[],
    failure: ConnectionFailure | null,
    updatedBiometricPasskeys: PasskeyEntry[],
  ): void;
  connectedWithKeyloomPasskey(passkey: PasskeyRecord, host: Host): void;
}

/** What the pages of a connection show of a failure. It is plain data, because the state keeps it. */
export interface ConnectionFailure {
  message: string;
  title: string;
  /** As in `ConnectionError`; -1: the Mosh server could not be started. */
  errorType?: number;
  errorCode?: number;
  /** The server has refused the credentials, and would only do so again. */
  isLoginRefused?: boolean;
  softwareVersion?: string;
  numberOfFailedKeyloomKeys?: number;
}

/** After "accepted" the server asks for more; "logged in" goes for all answers that were not refused. */
export type AnswerVerdict = "refused" | "accepted" | "logged in";

export interface ServerAddress {
  host: string;
  port: number;
}

export type HostKeyCheckResult = "notfound" | "mismatch" | "failure";

export interface KeyboardInteractivePrompt {
  prompt: string;
  echo: boolean;
}

export type KeyboardInteractiveAnswer = { text: string } | { key: KeyChoice };

/** "SEP" marks a biometric key. */
export type KeyChoice = { type: "SEP"; item: HardwareKey } | { type?: "SSH"; item: SshKey };

/** A key that was read from a security key. */
export interface DiscoverableKey {
  publicKey: string;
  /** The handle by which OpenSSH files identify the key on its device. */
  privateKey?: string;
  label?: string;
  description?: string;
}

export interface AuthMethodAnswer {
  method: string;
  password?: string;
  key?: { publicKey: string; privateKey: string; passphrase: string };
}

export interface SignatureOptions {
  /** The key selection flow that the signature belongs to, such as "regular". */
  flow: string;
}
