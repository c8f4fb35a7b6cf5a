import { randomUUID } from "node:crypto";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { getEnvironment } from "#shared/environment/environment.ts";
import { logger } from "#shared/logger/logger.ts";

/**
 * Hands the secret of a session's reports to its local shell. Every program could read it from a variable or a command
 * line, so the shell's script reads it from a file, and deletes that.
 */
export class SecretHandover {
  readonly secret: string;
  readonly #folder = getEnvironment().userDataPath;
  readonly #file = join(this.#folder, `report-secret-${randomUUID()}`);

  constructor(secret: string) {
    this.secret = secret;
  }

  /** What the shell's environment needs from its start, although the file may come later. */
  get variables(): Record<string, string> {
    return { VELLMAR_REPORT_SECRET_FILE: this.#file };
  }

  /** Without the file the shell works, but its reports are not believed. */
  offer(): void {
    try {
      mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
      writeFileSync(this.#file, `${this.secret}\n`, { mode: 0o600 });
    } catch (error) {
      logger.exception("The secret of a shell's reports could not be handed over", error);
    }
  }

  /** Call this when the shell has ended or has answered, since it may never have read the file. */
  withdraw(): void {
    rmSync(this.#file, { force: true });
  }
}
