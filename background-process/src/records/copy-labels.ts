import { firstLineWithRegularCharacters } from "#shared/records/snippet.ts";
import { UniqueTitles } from "#shared/state/tab-titles.ts";
import type { Transferable, TransferKind } from "#shared/vaults/transfer.ts";
import type { Store } from "../storage/store.ts";
import { collectionOf } from "./stored-records.ts";

/** The fields by which records are known. Without a label it is one that only their kind has. */
const nameFields = ["label", "address", "username", "script"];

/** Gives copies labels of their own, so that no two records of a kind look the same side by side. */
export class CopyLabels {
  readonly #store: Store;
  readonly #titles = new Map<TransferKind, UniqueTitles>();

  constructor(store: Store) {
    this.#store = store;
  }

  /** Call it for each new copy before that is stored. */
  relabel(copy: Transferable): void {
    const { entityName: kind } = copy;
    // A known host is known by its names. An inline identity is shown only in its owner's settings.
    if (kind === "knownHost" || (kind === "identity" && !copy.is_visible) || !copy.displayLabel) return;
    const titles = this.#titles.get(kind) ?? new UniqueTitles(this.#namesOf(kind));
    this.#titles.set(kind, titles);
    copy.label = titles.draw(copy.displayLabel);
  }

  /** Read from the rows, because there can be thousands of hosts. */
  #namesOf(kind: TransferKind): Iterable<string> {
    // The name of a rule without a label contains that of its host.
    if (kind === "portForwardingRule")
      return this.#store.getPortForwardingRules().map(({ displayLabel }) => displayLabel);
    return collectionOf(this.#store, kind)
      .models.filter(({ attributes }) => attributes.is_visible !== false)
      .map((model) => {
        const name = nameFields.map((field) => model.get(field)).find(Boolean);
        return firstLineWithRegularCharacters(String(name ?? ""));
      });
  }
}
