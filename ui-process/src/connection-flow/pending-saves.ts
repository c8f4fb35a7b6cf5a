import type { AnswerVerdict } from "#shared/connecting/connection-delegate.ts";
import { logger } from "#shared/logger/logger.ts";

/** What a save is about. Only the server judges a credential; a passphrase is right once it has opened its key. */
type Subject = "details" | "passphrase" | "credential";

interface PendingSave {
  subject: Subject;
  save: () => Promise<unknown>;
  isAccepted?: boolean;
}

/** Keeps what the user wants to have saved of their answers until the server has let them in. */
export class PendingSaves {
  #saves: PendingSave[] = [];

  add(subject: Subject, save: () => Promise<unknown>): void {
    this.#saves.push({ subject, save });
  }

  judge(verdict: AnswerVerdict): void {
    if (verdict === "refused") this.drop("credential");
    else if (verdict === "accepted") this.#saves = this.#saves.map((each) => ({ ...each, isAccepted: true }));
    else void this.#run();
  }

  /** Forgets the answers about this that have not been accepted; without a subject, all. */
  drop(subject?: Subject): void {
    this.#saves = this.#saves.filter((each) => subject && (each.isAccepted || each.subject !== subject));
  }

  /** One after the other, because each changes the record that the one before has saved. */
  async #run(): Promise<void> {
    for (const { save } of this.#saves.splice(0)) {
      // A failed save is no reason to end the connection.
      await save().catch((error) => logger.exception("An answer could not be saved", error));
    }
  }
}
