import { useSyncExternalStore } from "react";

/** State that views show but the store cannot hold, because it is large or has live objects in it. */
export class ViewState<Value extends object> {
  #value: Value;
  #listeners = new Set<() => void>();

  constructor(value: Value) {
    this.#value = value;
  }

  readonly get = (): Value => this.#value;

  readonly subscribe = (listener: () => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  change(changes: Partial<Value>): void {
    this.#value = { ...this.#value, ...changes };
    for (const listener of [...this.#listeners]) listener();
  }
}

export const useViewState = <Value extends object>({ subscribe, get }: ViewState<Value>): Value =>
  useSyncExternalStore(subscribe, get);
