import { firstLineWithRegularCharacters } from "#shared/records/snippet.ts";
import { UniqueTitles } from "#shared/state/tab-titles.ts";
import type { Transferable, TransferKind } from "#shared/vaults/transfer.ts";
import type { Placed } from "#shared/vaults/vault-record.ts";
import type { Store } from "../storage/store.ts";
import { collectionOf } from "./stored-records.ts";

/** The fields by which records are known. Without a label it is one that only their kind has. */
const nameFields = ["label", "address", "username", "script"];

/** Gives copies labels of their own where others of their kind have the same, so that no two look alike side by side. */
export class CopyLabels {
  readonly #store: Store;
  readonly #isBesideCopies: (record: Placed) => boolean;
  readonly #titles = new Map<TransferKind, UniqueTitles>();

  /** For copies that go to another vault, say which records lie there. */
  constructor(store: Store, isBesideCopies: (record: Placed) => boolean = () => true) {
    this.#store = store;
    this.#isBesideCopies = isBesideCopies;
  }

  /** Call it for each new copy before that is stored. */
  relabel(copy: Transferable): void {
    const { entityName: kind } = copy;
    // A known host is known by its names. An inline identity is shown only in its owner's settings.
    if (kind === "knownHost" || (kind === "identity" && !copy.is_visible) || !copy.displayLabel) return;
    const titles = this.#titles.get(kind) ?? new UniqueTitles(this.#namesOf(kind));
    this.#titles.set(kind, titles);
    const label = titles.keep(copy.displayLabel);
    if (label !== copy.displayLabel) copy.label = label;
  }

  /** Read from the rows, because there can be thousands of hosts. */
  #namesOf(kind: TransferKind): Iterable<string> {
    // The name of a rule without a label contains that of its host.
    if (kind === "portForwardingRule")
      return this.#store
        .getPortForwardingRules()
        .filter(this.#isBesideCopies)
        .map(({ displayLabel }) => displayLabel);
    return collectionOf(this.#store, kind)
      .models.filter(({ attributes }) => attributes.is_visible !== false && this.#isBesideCopies(attributes))
      .map((model) => {
        const name = nameFields.map((field) => model.get(field)).find(Boolean);
        return firstLineWithRegularCharacters(String(name ?? ""));
      });
  }
}
