import type { Key } from "./table.ts";

/** Which rows of a table have been written or deleted since its reader last asked. */
export class WrittenKeys<Kind extends Key> {
  /** A new reader has seen no row yet. */
  #keys: Set<Kind> | "all" = "all";

  add(key: Kind): void {
    if (this.#keys !== "all") this.#keys.add(key);
  }

  addAll(): void {
    this.#keys = "all";
  }

  take(): Kind[] | "all" {
    const keys = this.#keys;
    this.#keys = new Set();
    return keys === "all" ? keys : [...keys];
  }
}
