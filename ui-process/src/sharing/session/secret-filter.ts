/** So much of the secret may pass: with fewer characters, ordinary text would too often be held back. */
const OPENING_LENGTH = 4;

/** Removes a secret from a stream of texts, also where it is split between two of them. */
export class SecretFilter {
  readonly #opening: string;
  readonly #rest: string;
  /** The end of what has passed, which may be the secret's opening. */
  #passed = "";
  /** What may be the beginning of the secret's rest. */
  #held = "";

  constructor(secret: string) {
    this.#opening = secret.slice(0, OPENING_LENGTH);
    this.#rest = secret.slice(OPENING_LENGTH);
  }

  /** The next text that may be shown. Its last characters can come with the following one. */
  take(text: string): string {
    const all = this.clean(this.#passed + this.#held + text);
    const end = all.length - this.#findStart(all);
    const shown = all.slice(this.#passed.length, end);
    this.#held = all.slice(end);
    this.#passed = (this.#passed + shown).slice(-OPENING_LENGTH);
    return shown;
  }

  /** A whole text without the secret. */
  clean(text: string): string {
    return text.replaceAll(this.#opening + this.#rest, this.#opening);
  }

  /** How many characters at the end of a text may belong to the secret's rest. */
  #findStart(text: string): number {
    let length = this.#rest.length - 1;
    while (length > 0 && !text.endsWith(this.#opening + this.#rest.slice(0, length))) length--;
    return length;
  }
}
