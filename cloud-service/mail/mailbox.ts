import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { CloudMail as Mail } from "#shared/cloud/service-process.ts";
import type { ProgramRequests } from "./program-requests.ts";

/**
 * There is no mail server: each mail is written to a file, and an optional callback gets those for which the program
 * has asked that runs the service for itself.
 */
export class Mailbox {
  readonly #folder: string;
  readonly #programRequests: ProgramRequests | undefined;
  readonly #onMail: ((mail: Mail) => void) | undefined;
  #count = 0;

  constructor(folder: string, programRequests?: ProgramRequests, onMail?: (mail: Mail) => void) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    this.#folder = folder;
    this.#programRequests = programRequests;
    this.#onMail = onMail;
  }

  send(mail: Mail): void {
    const name = `${Date.now()}-${String(++this.#count).padStart(6, "0")}-${process.pid}.json`;
    const content = JSON.stringify(mail, null, 2);
    writeFileSync(join(this.#folder, name), content, { mode: 0o600 });
    if (this.#programRequests?.isBeingServed) this.#onMail?.(mail);
  }

  /** The latest first. */
  read(): Mail[] {
    return readdirSync(this.#folder)
      .sort()
      .reverse()
      .map((name) => JSON.parse(readFileSync(join(this.#folder, name), "utf8")));
  }
}
