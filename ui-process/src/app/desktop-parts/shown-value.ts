import { useSyncExternalStore } from "react";

/** A value that is set from outside the views and shown by one of them. */
export class ShownValue<Value> {
  #value: Value;
  #listeners = new Set<() => void>();

  constructor(value: Value) {
    this.#value = value;
  }

  readonly get = (): Value => this.#value;

  set(value: Value): void {
    this.#value = value;
    for (const listener of this.#listeners) listener();
  }

  use(): Value {
    return useSyncExternalStore(this.#subscribe, this.get);
  }

  readonly #subscribe = (listener: () => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };
}
