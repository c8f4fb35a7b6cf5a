import type { Dispose } from "./dispose.ts";

/** Values that arrive over time, each delivered to the listeners of that moment. */
export interface Stream<Value> {
  subscribe(listener: (value: Value) => void): Dispose;
}

export class Subject<Value> implements Stream<Value> {
  #listeners = new Set<(value: Value) => void>();

  get isObserved(): boolean {
    return this.#listeners.size > 0;
  }

  emit(value: Value): void {
    for (const listener of [...this.#listeners]) listener(value);
  }

  subscribe(listener: (value: Value) => void): Dispose {
    // A wrapper, so that the same listener can subscribe twice.
    const subscribed = (value: Value) => listener(value);
    this.#listeners.add(subscribed);
    return () => this.#listeners.delete(subscribed);
  }

  /** Call this when nothing that follows concerns the listeners any more. */
  dismissListeners(): void {
    this.#listeners.clear();
  }
}

/** Gives a new listener the last value at once, and afterwards only emits changes. */
export class StateSubject<Value> extends Subject<Value> {
  #last: { value: Value } | undefined;

  override emit(value: Value): void {
    if (this.#last && this.#last.value === value) return;
    this.#last = { value };
    super.emit(value);
  }

  override subscribe(listener: (value: Value) => void): Dispose {
    if (this.#last) listener(this.#last.value);
    return super.subscribe(listener);
  }
}
