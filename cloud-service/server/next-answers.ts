/**
 * What a test wants an operation to do next: respond with a status, stay silent, or do its work and drop the
 * response. The operations of the two sockets are "sync-socket" and the names of the gateway's exchanges.
 */
export type NextAnswer = number | "silence" | "lost";

export class NextAnswers {
  readonly #answers = new Map<string, NextAnswer[]>();

  set(operation: string, ...answers: NextAnswer[]): void {
    this.#answers.set(operation, answers);
  }

  /** How many scripted answers have not been used yet. */
  count(operation: string): number {
    return this.#answers.get(operation)?.length ?? 0;
  }

  take(operation: string): NextAnswer | undefined {
    return this.#answers.get(operation)?.shift();
  }
}
