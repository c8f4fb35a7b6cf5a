import { EventEmitter } from "node:events";

/** Knows whether the cloud service has answered the latest request. One that was cancelled says nothing. */
export class ServiceContact extends EventEmitter<{ change: [] }> {
  #isAnswering = false;

  get isAnswering(): boolean {
    return this.#isAnswering;
  }

  note(isAnswering: boolean): void {
    if (isAnswering === this.#isAnswering) return;
    this.#isAnswering = isAnswering;
    this.emit("change");
  }
}
