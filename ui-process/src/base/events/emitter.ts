/*
 * Keeps a set of listeners and calls them synchronously, in order of subscription, with up to two
 * values. Subscribing returns a handle that releases that one listener; disposing the emitter
 * drops them all, and later subscriptions are never called.
 */
import type { IDisposable } from "@xterm/xterm";

type Listener<First, Second> = (first: First, second: Second) => void;

/** An event of the terminal widget, for listeners that are released through a disposable. */
export class Emitter<First = void, Second = void> implements IDisposable {
  disposed = false;
  #listeners = new Map<object, Listener<First, Second>>();

  /** The function with which listeners subscribe. */
  readonly event = (listener: Listener<First, Second>, { once = false } = {}): IDisposable => {
    // The handle is itself the map key, so a function subscribed twice has two independent
    // entries.
    const registration = {
      dispose: () => void this.#listeners.delete(registration),
    };
    const listen: Listener<First, Second> = (first, second) => {
      // Released before the call, so firing again from inside the listener does not reach it
      // twice.
      if (once) registration.dispose();
      listener(first, second);
    };
    if (!this.disposed) this.#listeners.set(registration, listen);
    return registration;
  };

  get listenerCount(): number {
    return this.#listeners.size;
  }

  fire(first: First, second: Second): void {
    for (const listener of [...this.#listeners.values()]) listener(first, second);
  }

  dispose(): void {
    this.disposed = true;
    this.#listeners.clear();
  }
}
