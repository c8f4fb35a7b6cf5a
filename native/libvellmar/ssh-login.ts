import type { ConnectionLogger } from "#shared/connecting/connection-logger.ts";
import { failureOf } from "#shared/failure.ts";
import { bannerReader } from "./banner-reader.ts";
import { checkPublicKeyIsCertificate } from "./key-reader.ts";
import { openPrivateKey, type PrivateKey } from "./private-key.ts";
import type { LoginRefusal, LoginSteps, LoginVerdict } from "./ssh2-extension.ts";
import { pack } from "./wire-format.ts";

/** A key to log in with, in text form. A certificate takes the place of the public key. */
export interface LoginKey {
  publicKey: string;
  /** Empty for a key that only the device which made it can use. */
  privateKey: string;
  passphrase: string;
}

export type LoginMethod =
  | { method: "password"; password: string }
  | { method: "publickey"; key: LoginKey }
  | { method: "keyboard-interactive" };

/** What the server judges, in words that follow "The server hasn't accepted". */
export type Credential = "the key" | "the password" | "the expired password" | "the answer";

/** The callbacks through which a login asks questions and reports progress. An answer may take any time. */
export interface LoginCallbacks {
  /** The server now only accepts these methods. Without an answer the login ends. */
  authInteractiveCallback(methods: string[]): Promise<LoginMethod | undefined>;
  /** A key in place of texts goes on with that key instead. */
  keyboardInteractiveCallback(
    name: string,
    instruction: string,
    prompts: { prompt: string; echo: boolean }[],
  ): Promise<string[] | LoginKey>;
  /** Whether to send the saved password. */
  savedPasswordCallback(): Promise<boolean>;
  authKeyStateCallback(index: number, state: "processing" | "failed"): void;
  /** Called before the next question, which can tell the user why it comes. */
  verdictCallback(credential: Credential, isAccepted: boolean): void;
  /** A key could not be offered to the server at all. */
  unusableKeyCallback(reason: string): void;
  /**
   * Signs with the key being tried, whose secret is not in its text. Returns the part of the signature that follows
   * the algorithm's name; an empty result is a refusal.
   */
  authSignCallback(data: Buffer): Promise<Uint8Array>;
}

export interface LoginOptions extends LoginCallbacks {
  password: string;
  keys: LoginKey[];
  logger: ConnectionLogger;
}

/** How a login has ended that the server has neither accepted nor refused in the proper way. */
type LoginEnd = "the server has said why" | "the server has hung up" | "the line was lost";

/** A server that is starting up hangs up sooner. One that waits for its user does so after 20 seconds or more. */
const SHORTEST_WAIT_MS = 10_000;

const knownMethods = ["publickey", "password", "keyboard-interactive"];

/** One login. It tries the "none" method, the keys, the stored password, and then what the user chooses. */
export class Login {
  /** The number of refused attempts, not counting the "none" method. */
  refusedAttempts = 0;
  /**
   * The server has been silent for so long that it may wait for its user. If it gives up, the next attempt would only ask
   * a user who is away for another confirmation, again and again. Most servers say nothing of that, so a check of the
   * password that hangs looks the same.
   */
  isLeftToUser = false;
  /**
   * The server has told the user something since its last verdict, such as where to confirm the login. A notice to
   * everybody who logs in comes before the first one.
   */
  hasNotes = false;
  #steps: LoginSteps;
  #options: LoginOptions;
  #refusal: LoginRefusal = { methods: [], isPartial: false };
  #refusedKeys: LoginKey[] = [];
  #hasAnsweredQuestions = true;
  /** What the server judges at this moment. */
  #judged: Credential | undefined;
  /** Since when, on the clock of `performance`. */
  #judgedSince = 0;
  #hasRefusedSecret = false;
  #readNotes = bannerReader();

  constructor(steps: LoginSteps, options: LoginOptions) {
    this.#steps = steps;
    this.#options = options;
  }

  /** Whether the server has let the user in. */
  async run(): Promise<boolean> {
    const keys = this.#options.keys.entries();
    let { password } = this.#options;
    let isIn = await this.#passes(this.#steps.tryNothing());
    this.refusedAttempts = 0;
    while (!isIn) {
      const methods = this.#refusal.methods.filter((method) => knownMethods.includes(method));
      const next = methods.includes("publickey") ? keys.next().value : undefined;
      if (next) {
        const [index, key] = next;
        this.#options.authKeyStateCallback(index, "processing");
        isIn = await this.#tryKey(key);
        if (!isIn && !this.#refusal.isPartial) this.#options.authKeyStateCallback(index, "failed");
      } else if (password !== "" && methods.includes("password")) {
        if (await this.#options.savedPasswordCallback())
          isIn = await this.#passes(this.#steps.tryPassword(password), "the password");
        password = "";
      } else {
        const choice = await this.#ask(methods);
        if (!choice) return false;
        isIn = await this.#tryChoice(choice);
      }
    }
    return true;
  }

  /** Whether a silent server may be waiting for its user to confirm the login elsewhere. Nobody has to confirm a key. */
  get canAwaitUser(): boolean {
    return this.#judged !== "the key";
  }

  /** Whether the same login would only be refused again. */
  isRefusedBy(end: LoginEnd): boolean {
    // Servers count wrong passwords and answers, and lock the account in the end.
    if (this.#hasRefusedSecret) return true;
    // A lost line tells nothing of the keys that were refused before it. It may have silenced the server, too, unless that
    // has told the user what it waits for.
    if (end === "the line was lost") return this.isLeftToUser && this.hasNotes;
    if (this.isLeftToUser) return true;
    const isRefused = this.refusedAttempts > 0;
    // Nothing is being judged: the server waits for the user, who may not be at the screen.
    if (!this.#judged) return isRefused;
    // "Too many authentication failures" takes the place of the last verdict. Other servers only hang up after too many
    // keys; while they judge the first password, that may just as well mean that they are starting up.
    if (end === "the server has said why") return true;
    return this.#judged === "the key" ? isRefused : performance.now() - this.#judgedSince > SHORTEST_WAIT_MS;
  }

  async #ask(methods: string[]): Promise<LoginMethod | undefined> {
    // A server that has refused without asking a question would keep doing so.
    const offered = methods.filter(
      (method) => method !== "keyboard-interactive" || this.#hasAnsweredQuestions,
    );
    if (offered.length === 0) return undefined;
    const choice = await this.#options.authInteractiveCallback(offered);
    const isRefused =
      choice?.method === "publickey" && this.#refusedKeys.some((key) => isSameKey(key, choice.key));
    return isRefused ? undefined : choice;
  }

  #tryChoice(choice: LoginMethod): Promise<boolean> {
    switch (choice.method) {
      case "password":
        return this.#passes(this.#steps.tryPassword(choice.password), "the password");
      case "publickey":
        return this.#tryKey(choice.key);
      case "keyboard-interactive":
        return this.#answerQuestions();
    }
  }

  async #answerQuestions(): Promise<boolean> {
    let reply = await this.#judge("the answer", this.#steps.tryQuestions());
    this.#hasAnsweredQuestions = false;
    while (typeof reply === "object" && "prompts" in reply) {
      const { name, instruction, prompts } = reply;
      let answers: string[] = [];
      if (prompts.length > 0) {
        const answer = await this.#options.keyboardInteractiveCallback(name, instruction, prompts);
        this.#hasAnsweredQuestions = true;
        if (!Array.isArray(answer)) return this.#tryKey(answer);
        answers = answer;
      } else {
        // The server only tells something, such as a link that the user has to open.
        const notes = this.#readNotes(`${name}\n${instruction}`);
        for (const line of notes.filter(Boolean)) {
          this.hasNotes = true;
          this.#options.logger.user(line);
        }
      }
      reply = await this.#judge("the answer", this.#steps.answerQuestions(answers));
    }
    return this.#passes(reply, this.#hasAnsweredQuestions ? "the answer" : undefined);
  }

  /** A certificate comes first; if the server does not want it, the key itself follows. */
  async #tryKey(loginKey: LoginKey): Promise<boolean> {
    this.#refusedKeys.push(loginKey);
    const { publicKey: text, privateKey, passphrase } = loginKey;
    if (privateKey === "") return this.#offerKey(readPublicKey(text));
    let key: PrivateKey;
    try {
      key = await openPrivateKey(privateKey, passphrase);
    } catch (error) {
      const { message } = failureOf(error);
      this.#options.logger.warning(`A key can not be used: ${message}`);
      this.#options.unusableKeyCallback(message);
      return false;
    }
    if (checkPublicKeyIsCertificate(text)) {
      const isIn = await this.#offerKey(key, readPublicKey(text).publicKey);
      if (isIn || this.#refusal.isPartial) return isIn;
    }
    return this.#offerKey(key);
  }

  async #offerKey(key: PrivateKey, certificate?: Buffer): Promise<boolean> {
    const signatureAlgorithm = key.type === "ssh-rsa" ? this.#rsaAlgorithm() : key.type;
    const algorithm = certificate ? certificateName(signatureAlgorithm) : signatureAlgorithm;
    const publicKey = certificate ?? key.publicKey;
    const data = this.#steps.textToSign(algorithm, publicKey);
    let signature: Uint8Array;
    if (key.sign) {
      signature = key.sign(data, signatureAlgorithm);
    } else {
      // Offer the key first, so that the user need not touch a device for a key that the server does not want.
      const reply = await this.#judge("the key", this.#steps.offerKey(algorithm, publicKey));
      if (reply !== "key accepted") return this.#passes(reply, "the key");
      signature = await this.#options.authSignCallback(data);
      if (signature.length === 0) {
        // The server has not refused it, so it can be chosen again once it is at hand.
        this.#refusedKeys.pop();
        return false;
      }
    }
    const named = Buffer.concat([pack(signatureAlgorithm), signature]);
    return this.#passes(this.#steps.tryKey(algorithm, publicKey, named), "the key");
  }

  async #passes(attempt: LoginVerdict | Promise<LoginVerdict>, credential?: Credential): Promise<boolean> {
    const { logger, verdictCallback } = this.#options;
    const verdict = await this.#judge(credential, attempt);
    this.hasNotes = false;
    const isAccepted = verdict === "success" || verdict.isPartial;
    if (verdict !== "success") this.#refusal = verdict;
    if (!isAccepted) {
      this.refusedAttempts++;
      this.#hasRefusedSecret ||= credential !== undefined && credential !== "the key";
    }
    if (credential) {
      const judged = !isAccepted && verdict.isPasswordExpired ? "the expired password" : credential;
      if (!isAccepted) logger.warning(`The server hasn't accepted ${judged}`);
      verdictCallback(judged, isAccepted);
    }
    return verdict === "success";
  }

  async #judge<Reply>(credential: Credential | undefined, reply: Reply | Promise<Reply>): Promise<Reply> {
    this.#judged = credential;
    this.#judgedSince = performance.now();
    const answer = await reply;
    this.#judged = undefined;
    return answer;
  }

  /** The methods that the server would take now. */
  get methods(): string[] {
    return this.#refusal.methods;
  }

  #rsaAlgorithm(): string {
    const names = ["rsa-sha2-512", "rsa-sha2-256"];
    return names.find((name) => this.#steps.signatureAlgorithms.includes(name)) ?? "ssh-rsa";
  }
}

const isSameKey = (a: LoginKey, b: LoginKey) => a.publicKey === b.publicKey && a.privateKey === b.privateKey;

function certificateName(algorithm: string): string {
  return `${algorithm.replace(/@openssh\.com$/, "")}-cert-v01@openssh.com`;
}

function readPublicKey(text: string): PrivateKey {
  const [type = "", base64 = ""] = text.trim().split(/\s+/);
  return { type, publicKey: Buffer.from(base64, "base64") };
}
