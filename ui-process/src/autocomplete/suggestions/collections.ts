import { compareNames } from "../../base/desktop/folder-listing.ts";
import {
  type AutocompleteSuggestion,
  aliasesOf,
  type SuggestionMatch,
  type SuggestionQuery,
  type TextMatch,
} from "./suggestion.ts";

const RESULT_LIMIT = 50;

type Items = readonly AutocompleteSuggestion[];

/** An item with its texts in small letters, so that a search converts only the query. */
interface Entry {
  item: AutocompleteSuggestion;
  names: string[];
  description: string;
}

interface Hit extends SuggestionMatch {
  /** Lower is better. */
  score: number;
}

/** The candidates of one kind. They are indexed at the first search after they have changed. */
export abstract class Collection {
  #items: Items = [];
  #index: Entry[] | undefined;

  abstract search(query: SuggestionQuery): SuggestionMatch[];

  get items(): Items {
    return this.#items;
  }

  setItems(items: Items): void {
    if (items === this.#items) return;
    this.#items = items;
    this.#index = undefined;
  }

  /** The order of the index, which decides between items that fit a query equally well. */
  protected arrange(items: Items): Items {
    return items;
  }

  protected get index(): Entry[] {
    this.#index ??= this.arrange(this.#items).map((item) => ({
      item,
      names: aliasesOf(item).map((name) => name.toLowerCase()),
      description: item.description?.toLowerCase() ?? "",
    }));
    return this.#index;
  }
}

/** Finds the whole line in names and descriptions. */
export class SentenceCollection extends Collection {
  search({ sentence }: SuggestionQuery): SuggestionMatch[] {
    if (sentence === "") return firstOf(this.items);
    const query = sentence.toLowerCase();
    const hits: Hit[] = [];
    for (const entry of this.index) {
      const matches = [findInName(entry, query), findInDescription(entry, query)].filter((each) => !!each);
      const [best] = matches;
      if (!best) continue;
      // Any match in the name comes before one that is only in the description.
      hits.push({ item: entry.item, matches, score: distanceOf(best) + (best.key === "name" ? 0 : 1) });
    }
    return hits.sort(byScore);
  }
}

/** Finds the last word in names; of a path, what follows its last slash. */
export class LastWordCollection extends Collection {
  search({ lastWord = "" }: SuggestionQuery): SuggestionMatch[] {
    const typed = lastWord.slice(lastWord.lastIndexOf("/") + 1);
    if (typed === "") return this.index.slice(0, RESULT_LIMIT).map(({ item }) => ({ item }));
    const query = typed.toLowerCase();
    const hits: Hit[] = [];
    for (const entry of this.index) {
      const match = entry.item.name !== typed && findInName(entry, query);
      if (match) hits.push({ item: entry.item, matches: [match], score: Math.sign(startOf(match)) });
    }
    return hits.sort(byScore).slice(0, RESULT_LIMIT);
  }

  protected override arrange(items: Items): Items {
    const isHidden = ({ name }: AutocompleteSuggestion) => Number(String(name).startsWith("."));
    return items.toSorted(
      (one, other) =>
        (other.meta?.priority ?? 0) - (one.meta?.priority ?? 0) ||
        isHidden(one) - isHidden(other) ||
        compareNames(String(one.name), String(other.name)),
    );
  }
}

/** Finds the line in past commands, those first that were run most often. */
export class HistoryCollection extends Collection {
  search({ sentence }: SuggestionQuery): SuggestionMatch[] {
    const typed = sentence.trim();
    if (typed === "") return firstOf(this.items);
    const query = typed.toLowerCase();
    const hits: Hit[] = [];
    for (const entry of this.index) {
      const { item } = entry;
      // The rest is rated too low to get into the list.
      if (hits.length >= RESULT_LIMIT && ratingOf(item) < ratingOf(hits.at(-1)!.item)) break;
      const match = item.name !== typed && findInName(entry, query);
      if (match) hits.push({ item, matches: [match], score: distanceOf(match) });
    }
    return hits
      .sort((one, other) => ratingOf(other.item) - ratingOf(one.item) || byScore(one, other))
      .slice(0, RESULT_LIMIT);
  }

  get byRating(): AutocompleteSuggestion[] {
    return this.index.map(({ item }) => item);
  }

  protected override arrange(items: Items): Items {
    return items.toSorted((one, other) => ratingOf(other) - ratingOf(one));
  }
}

/** Finds the names that begin with the last word, in the same letter case. */
export class PrefixCollection extends Collection {
  search({ lastWord }: SuggestionQuery): SuggestionMatch[] {
    if (!lastWord) return firstOf(this.items);
    const hits: Hit[] = [];
    for (const item of this.items) {
      const names = aliasesOf(item);
      const value = names.find((name) => name.startsWith(lastWord));
      if (!value || names.includes(lastWord)) continue;
      hits.push({ item, matches: [matchAt("name", value, 0, lastWord)], score: value.length });
    }
    return hits.sort(byScore).slice(0, RESULT_LIMIT);
  }
}

function findInName({ item, names }: Entry, query: string): TextMatch | undefined {
  for (let alias = 0; alias < names.length; alias++) {
    const start = names[alias]!.indexOf(query);
    if (start !== -1) return matchAt("name", aliasesOf(item)[alias]!, start, query);
  }
  return undefined;
}

function findInDescription({ item, description }: Entry, query: string): TextMatch | undefined {
  const start = description.indexOf(query);
  return start === -1 ? undefined : matchAt("description", item.description!, start, query);
}

const matchAt = (key: TextMatch["key"], value: string, start: number, query: string): TextMatch => ({
  key,
  value,
  indices: [[start, start + query.length - 1]],
});

const startOf = ({ indices }: TextMatch) => indices[0]![0];

/** Between 0 and 1: the earlier the match the lower, and at the same place the shorter the text. */
const distanceOf = (match: TextMatch) => 1 - 1 / (startOf(match) + 2 - 1 / match.value.length);

const byScore = (one: Hit, other: Hit) => one.score - other.score;

const ratingOf = ({ meta }: AutocompleteSuggestion) => meta?.rating ?? 0;

const firstOf = (items: Items): SuggestionMatch[] => items.slice(0, RESULT_LIMIT).map((item) => ({ item }));
