import { useSyncExternalStore } from "react";
import { Subject } from "#shared/event-stream.ts";

/** State that views show but the store cannot hold, because it is large or has live objects in it. */
export class ViewState<Value extends object> {
  #value: Value;
  readonly #changes = new Subject<void>();

  constructor(value: Value) {
    this.#value = value;
  }

  readonly get = (): Value => this.#value;

  readonly subscribe = (listener: () => void) => this.#changes.subscribe(listener);

  change(changes: Partial<Value>): void {
    this.#value = { ...this.#value, ...changes };
    this.#changes.emit();
  }
}

export const useViewState = <Value extends object>({ subscribe, get }: ViewState<Value>): Value =>
  useSyncExternalStore(subscribe, get);
