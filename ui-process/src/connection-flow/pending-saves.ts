import type { AnswerVerdict } from "#shared/connecting/connection-delegate.ts";
import { logger } from "#shared/logger/logger.ts";

/** What a save is about. Only the server judges a credential; a passphrase is right once it has opened its key. */
type Subject = "details" | "passphrase" | "credential";

interface PendingSave {
  connectionId: string;
  subject: Subject;
  save: () => Promise<unknown>;
  isAccepted?: boolean;
}

/**
 * Keeps what the user wants to have saved of their answers until the server has let them in. Each hop on the way to a
 * host judges only what was answered for its own connection.
 */
export class PendingSaves {
  #saves: PendingSave[] = [];

  add(connectionId: string, subject: Subject, save: () => Promise<unknown>): void {
    this.#saves.push({ connectionId, subject, save });
  }

  judge(connectionId: string, verdict: AnswerVerdict): void {
    const isJudged = (each: PendingSave) => each.connectionId === connectionId;
    if (verdict === "refused") this.drop("credential");
    else if (verdict === "accepted")
      this.#saves = this.#saves.map((each) => (isJudged(each) ? { ...each, isAccepted: true } : each));
    else {
      const { judged = [], others = [] } = Object.groupBy(this.#saves, (each) =>
        isJudged(each) ? "judged" : "others",
      );
      this.#saves = others;
      void run(judged);
    }
  }

  /** Forgets the answers about this that have not been accepted; without a subject, all. */
  drop(subject?: Subject): void {
    this.#saves = this.#saves.filter((each) => subject && (each.isAccepted || each.subject !== subject));
  }
}

/** One after the other, because each changes the record that the one before has saved. */
async function run(saves: PendingSave[]): Promise<void> {
  for (const { save } of saves) {
    // A failed save is no reason to end the connection.
    await save().catch((error) => logger.exception("An answer could not be saved", error));
  }
}
