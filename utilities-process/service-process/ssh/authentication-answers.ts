import type { HostKey, HostKeyCheck } from "#native/libvellmar/known-hosts.ts";
import type { Credential, LoginCallbacks, LoginKey, LoginMethod } from "#native/libvellmar/ssh-login.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import type {
  AuthMethodAnswer,
  HostKeyCheckResult,
  KeyboardInteractiveAnswer,
  KeyboardInteractivePrompt,
  KeyChoice,
  ServerAddress,
} from "#shared/connecting/connection-delegate.ts";
import { ConnectionLogger } from "#shared/connecting/connection-logger.ts";
import type { KeyEntry } from "#shared/connecting/key-selection.ts";
import type { KeySelectionFlow } from "#shared/connecting/key-selection-flow.ts";
import {
  isNamedPasswordPrompt,
  isPassphrasePrompt,
  isPasswordPrompt,
} from "#shared/connecting/login-prompts.ts";
import { chooseSshKey } from "./choose-ssh-key.ts";
import type { DeviceSignatures } from "./device-signatures.ts";
import { trySavedPassword } from "./try-saved-password.ts";

/** Answers the server's questions in one login attempt, from stored credentials or by asking the user. */
export class AuthenticationAnswers implements LoginCallbacks {
  /** The key that is being tried, or would be next. */
  currentKey: KeyEntry | undefined;
  #connection: Connection;
  #server: ServerAddress;
  #password: string;
  #flow: KeySelectionFlow;
  #signatures: DeviceSignatures;
  #cancel: () => void;
  /** The user may answer the next question with a key. */
  #interruptibleWithPublickey = false;
  /** The latest answer to a question of the server was the stored password. */
  #hasAnsweredByItself = false;
  /** What the server judges next was given by the user. */
  #isUsersAnswer = false;
  /** What the server has refused since the user was last asked, and why a key was not even offered to it. */
  #refused = new Set<Credential>();
  #keyFailure = "";
  #isPasswordSpared = false;
  readonly #begunAt = performance.now();
  #hasEnded = false;
  /** Set while the server judges the saved password. */
  #reportPassword: ((isAccepted?: boolean) => void) | undefined;
  #hasSentPassword = false;
  #hasSentNamedPassword = false;

  constructor({
    connection,
    server,
    password,
    flow,
    signatures,
    cancel,
  }: {
    connection: Connection;
    server: ServerAddress;
    password: string;
    flow: KeySelectionFlow;
    signatures: DeviceSignatures;
    cancel: () => void;
  }) {
    this.#connection = connection;
    this.#server = server;
    this.#password = password;
    this.#flow = flow;
    this.#signatures = signatures;
    this.#cancel = cancel;
    this.currentKey = flow.configKeys[0];
  }

  knownhostsCallback(check: HostKeyCheck, { fingerprint, text, type }: HostKey): Promise<boolean> {
    return new Promise((resolve) =>
      this.#connection.delegate.hostVerifier(
        this.#server,
        check as HostKeyCheckResult,
        fingerprint,
        text,
        type,
        resolve,
      ),
    );
  }

  authKeyStateCallback(index: number, state: "processing" | "failed"): void {
    this.currentKey = this.#flow.handleAuthKeyState(index, state) ?? this.currentKey;
  }

  async savedPasswordCallback(): Promise<boolean> {
    const username = this.#connection.username ?? "";
    // Behind a jump host, the dialled address is another one each time.
    const server = `${this.#connection.host.address.trim()}:${this.#server.port}`;
    const login = { username, password: this.#password, server };
    this.#reportPassword = await trySavedPassword(login, this.#begunAt);
    if (this.#hasEnded) this.#judgePassword();
    this.#isPasswordSpared = !this.#reportPassword;
    return !this.#isPasswordSpared;
  }

  /** The login is over, perhaps in place of a verdict. */
  end(isRefused = false): void {
    this.#hasEnded = true;
    this.#judgePassword(isRefused ? false : undefined);
  }

  verdictCallback(credential: Credential, isAccepted: boolean): void {
    this.#judgePassword(isAccepted);
    this.#judgeAnswers(isAccepted);
    if (isAccepted) return;
    const isPassword = credential === "the answer" && this.#hasAnsweredByItself;
    this.#refused.add(isPassword ? "the password" : credential);
  }

  unusableKeyCallback(reason: string): void {
    this.#keyFailure = `The key can not be used: ${reason}.`;
  }

  async authSignCallback(data: Uint8Array): Promise<Uint8Array> {
    return this.currentKey
      ? this.#signatures.sign(this.currentKey, data, { isLogin: true })
      : new Uint8Array();
  }

  async authInteractiveCallback(methods: string[]): Promise<LoginMethod | undefined> {
    // A key that could not be used has never reached the server.
    this.#judgeAnswers(false);
    // If the server offers passwords, the stored one has just been refused.
    if (methods.includes("password")) this.#hasSentPassword = this.#hasSentNamedPassword = true;
    const offered = methods.toSorted().join();
    if (offered === "keyboard-interactive") return { method: "keyboard-interactive" };
    // After refused passkeys the user chooses among the others, not among passwords.
    if (this.#flow.flow !== "regular" && methods.includes("publickey")) return undefined;
    if (offered === "keyboard-interactive,publickey") {
      this.#interruptibleWithPublickey = true;
      return { method: "keyboard-interactive" };
    }
    if (offered === "publickey") return this.#chooseKey();
    const [answer, preselectedKey] = await new Promise<[AuthMethodAnswer, (KeyChoice | null)?]>((resolve) =>
      this.#connection.delegate.requestAuthMethod(
        methods,
        (...answer) => resolve(answer),
        this.#takeRefusal(),
      ),
    );
    this.#isUsersAnswer = true;
    switch (answer.method) {
      case "publickey":
        return this.#chooseKey(preselectedKey);
      case "password":
        return { method: "password", password: answer.password ?? "" };
      case "keyboard-interactive":
        return { method: "keyboard-interactive" };
      default:
        return undefined;
    }
  }

  async keyboardInteractiveCallback(
    name: string,
    instruction: string,
    prompts: KeyboardInteractivePrompt[],
  ): Promise<string[] | LoginKey> {
    this.#hasAnsweredByItself = false;
    // A server that has refused the saved password may ask for it again at once. Any other question tells nothing of it.
    const isAskedAgain = prompts.some(
      ({ prompt }) => isPasswordPrompt(prompt) || isNamedPasswordPrompt(prompt),
    );
    this.#judgePassword(isAskedAgain ? false : undefined);
    const known = prompts.length === 1 ? await this.#knownAnswer(prompts[0]!.prompt) : undefined;
    if (known !== undefined) return [known];
    const isInterruptible = this.#interruptibleWithPublickey;
    this.#interruptibleWithPublickey = false;
    const answers = await new Promise<KeyboardInteractiveAnswer[]>((resolve) =>
      this.#connection.delegate.requestKeyboardInteractive(
        name,
        instruction,
        isInterruptible,
        prompts,
        resolve,
        this.#cancel,
        this.#takeRefusal(),
      ),
    );
    this.#isUsersAnswer = true;
    const chosen = answers.find((answer) => "key" in answer);
    if (chosen) return (await this.#chooseKey(chosen.key))?.key ?? [];
    return answers.map((answer) => ("text" in answer ? String(answer.text) : ""));
  }

  async #knownAnswer(prompt: string): Promise<string | undefined> {
    if (isPassphrasePrompt(prompt)) {
      this.#isUsersAnswer = true;
      return new Promise<string>((resolve) =>
        this.#connection.delegate.requestPassphrase(resolve, prompt, this.#takeRefusal()),
      );
    }
    if (!this.#password) return undefined;
    if (isPasswordPrompt(prompt) && !this.#hasSentPassword) this.#hasSentPassword = true;
    else if (isNamedPasswordPrompt(prompt) && !this.#hasSentNamedPassword) this.#hasSentNamedPassword = true;
    else return undefined;
    this.#hasAnsweredByItself = await this.savedPasswordCallback();
    return this.#hasAnsweredByItself ? this.#password : undefined;
  }

  async #chooseKey(
    preselectedKey?: KeyChoice | null,
  ): Promise<{ method: "publickey"; key: KeyEntry } | undefined> {
    const { delegate } = this.#connection;
    this.#isUsersAnswer = true;
    this.currentKey = await chooseSshKey({
      sshKey: this.currentKey,
      callbacks: delegate,
      logger: new ConnectionLogger((line) => delegate.onLogMessage(line)),
      preselectedKey,
      refusal: this.#takeRefusal(),
    });
    return this.currentKey && { method: "publickey", key: this.currentKey };
  }

  #judgePassword(isAccepted?: boolean): void {
    this.#reportPassword?.(isAccepted);
    this.#reportPassword = undefined;
  }

  #judgeAnswers(areAccepted: boolean): void {
    if (this.#isUsersAnswer) this.#connection.delegate.onAnswersJudged(areAccepted ? "accepted" : "refused");
    this.#isUsersAnswer = false;
  }

  /** Why the user is asked, unless nothing has been refused. */
  #takeRefusal(): string | undefined {
    const refused = [...this.#refused].join(" and ");
    // Often it is the name that was mistyped.
    const user = `“${this.#connection.username}”`;
    const reasons = [
      this.#keyFailure,
      refused && `The server hasn't accepted ${refused} of ${user}.`,
      this.#isPasswordSpared && `The password of ${user} has just been refused.`,
    ];
    this.#refused.clear();
    this.#keyFailure = "";
    this.#isPasswordSpared = false;
    return reasons.filter(Boolean).join(" ") || undefined;
  }
}
