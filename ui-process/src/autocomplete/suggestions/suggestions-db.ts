import {
  type Collection,
  HistoryCollection,
  LastWordCollection,
  PrefixCollection,
  SentenceCollection,
} from "./collections.ts";
import {
  type AutocompleteSuggestion,
  type SuggestionKind,
  type SuggestionMatch,
  type SuggestionQuery,
  suggestionKinds,
} from "./suggestion.ts";

/** The candidates of one terminal's popup, each kind in a collection that ranks it by its own rule. */
export class SuggestionsDb {
  readonly history = new HistoryCollection();
  readonly #collections: Record<SuggestionKind, Collection> = {
    password: new LastWordCollection(),
    subcommand: new PrefixCollection(),
    argument: new LastWordCollection(),
    folder: new LastWordCollection(),
    filepath: new LastWordCollection(),
    symlink: new LastWordCollection(),
    option: new PrefixCollection(),
    snippet: new SentenceCollection(),
    history: this.history,
    aicommand: new LastWordCollection(),
  };

  search(
    query: SuggestionQuery,
    { include }: { include?: readonly SuggestionKind[] } = {},
  ): SuggestionMatch[] {
    return suggestionKinds
      .filter((kind) => include?.includes(kind) ?? true)
      .flatMap((kind) => this.#collections[kind].search(query));
  }

  /** The same list as before costs nothing, and keeps its index. */
  setItems(kind: SuggestionKind, items: readonly AutocompleteSuggestion[]): this {
    this.#collections[kind].setItems(items);
    return this;
  }

  /** Gives each of these kinds the items that have its type. */
  sortIn(kinds: readonly SuggestionKind[], items: readonly AutocompleteSuggestion[]): this {
    for (const kind of kinds) {
      this.setItems(
        kind,
        items.filter(({ type }) => type === kind),
      );
    }
    return this;
  }

  historyByRating(): AutocompleteSuggestion[] {
    return this.history.byRating;
  }
}
