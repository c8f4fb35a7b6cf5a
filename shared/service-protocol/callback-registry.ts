/** Hands out one-time ids for callbacks and live objects, which cannot cross to another process. */
export class CallbackRegistry<Value> {
  #values = new Map<string, Value>();

  add(value: Value): string {
    return this.set(crypto.randomUUID(), value);
  }

  get(id: string): Value | undefined {
    return this.#values.get(id);
  }

  set(id: string, value: Value): string {
    this.#values.set(id, value);
    return id;
  }

  delete(id: string): boolean {
    return this.#values.delete(id);
  }

  take(id: string): Value | undefined {
    const value = this.#values.get(id);
    this.#values.delete(id);
    return value;
  }

  /** Empties the registry. */
  takeAll(): Value[] {
    const values = [...this.#values.values()];
    this.#values.clear();
    return values;
  }
}
