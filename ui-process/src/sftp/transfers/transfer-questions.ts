import { SftpUserError } from "#shared/files/errors.ts";
import type { DeferredFile, TransferAnswer, TransferQuestion } from "#shared/files/transfer.ts";
import { ViewState } from "../../base/events/view-state.ts";

/** What the user decided about the failures of a copy. Those that are not skipped are tried again. */
interface TransferErrorAnswer {
  skippedItems: DeferredFile[];
  /** All others that have failed are skipped, too, and whatever will fail. */
  isSkipAll?: boolean;
}

interface Asked<Kind, Subject, Answer> {
  id: string;
  kind: Kind;
  subject: Subject;
  answer(answer: Answer): void;
  stop(): void;
}

export type FileExistsQuestion = Asked<"fileExists", TransferQuestion, TransferAnswer>;
/** The answer is null if the user put the decision off. */
export type TransferErrorQuestion = Asked<"transferError", DeferredFile[], TransferErrorAnswer | null>;
type Question = FileExistsQuestion | TransferErrorQuestion;

/** The questions of all copies, which are shown one at a time. Each rejects with `SftpUserError` when stopped. */
export class TransferQuestions {
  readonly state = new ViewState<{ queue: Question[] }>({ queue: [] });

  readonly requestTransfer = (question: TransferQuestion) =>
    this.#ask<TransferAnswer>("fileExists", question);

  requestTransferError(itemsWithError: DeferredFile[]) {
    return this.#ask<TransferErrorAnswer | null>("transferError", itemsWithError);
  }

  stopAll(): void {
    for (const question of this.state.get().queue) question.stop();
  }

  #ask<Answer>(kind: Question["kind"], subject: Question["subject"]): Promise<Answer> {
    const { promise, resolve, reject } = Promise.withResolvers<Answer>();
    const stop = () => reject(new SftpUserError());
    const question = { id: crypto.randomUUID(), kind, subject, answer: resolve, stop } as Question;
    this.state.change({ queue: [...this.state.get().queue, question] });
    return promise.finally(() =>
      this.state.change({ queue: this.state.get().queue.filter((other) => other !== question) }),
    );
  }
}
