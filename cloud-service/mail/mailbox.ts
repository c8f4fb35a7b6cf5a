import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { CloudMail as Mail } from "#shared/cloud/service-process.ts";

/** There is no mail server: each mail is written to a file, and an optional callback is notified. */
export class Mailbox {
  readonly #folder: string;
  readonly #onMail: ((mail: Mail) => void) | undefined;
  #count = 0;

  constructor(folder: string, onMail?: (mail: Mail) => void) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    this.#folder = folder;
    this.#onMail = onMail;
  }

  send(mail: Mail): void {
    const name = `${Date.now()}-${String(++this.#count).padStart(6, "0")}-${process.pid}.json`;
    const content = JSON.stringify(mail, null, 2);
    writeFileSync(join(this.#folder, name), content, { mode: 0o600 });
    this.#onMail?.(mail);
  }

  /** The latest first. */
  read(): Mail[] {
    return readdirSync(this.#folder)
      .sort()
      .reverse()
      .map((name) => JSON.parse(readFileSync(join(this.#folder, name), "utf8")));
  }
}
