import type { Filters, SortOrder } from "./filters.ts";

interface Sortable {
  /** A text for entries that are no stored records. */
  readonly local_id: number | string | null;
  readonly local_updated_at?: Date | null;
}

/** What a search looks at. The first text that is not empty is the name by which the record is sorted. */
export type TextsOf<Entity> = (record: Entity) => readonly (string | number | null | undefined)[];

interface Indexed<Entity> {
  record: Entity;
  name: string;
  /** All its texts in lower case, a line for each. */
  text: string;
}

type Orders<Entity> = Map<string, Indexed<Entity>[]>;

const collator = new Intl.Collator(undefined, { numeric: true });

/** By list, then by `textsOf`. Sorting is the slow part, and is repeated only when a list has changed. */
const sortedLists = new WeakMap<object, WeakMap<object, Orders<unknown>>>();

/**
 * The one search and sort of all lists: every word of the search must occur in one of a record's texts.
 * Keep `records` and `textsOf` the same objects between keystrokes, or the list is sorted for each.
 */
export function filterEntities<Entity extends Sortable>(
  records: readonly Entity[],
  { search, sort }: Filters,
  textsOf: TextsOf<Entity>,
): Entity[] {
  const words = wordsOf(search);
  const found: Entity[] = [];
  for (const { record, text } of sorted(records, sort, textsOf)) {
    if (words.every((word) => text.includes(word))) found.push(record);
  }
  return found;
}

/** Whether a search would find something with these texts. */
export function filterBySearch(search: string, ...texts: ReturnType<TextsOf<unknown>>): boolean {
  const text = searchedText(texts);
  return wordsOf(search).every((word) => text.includes(word));
}

const wordsOf = (search: string) => search.toLowerCase().split(/\s+/).filter(Boolean);
const searchedText = (texts: ReturnType<TextsOf<unknown>>) => texts.join("\n").toLowerCase();

function sorted<Entity extends Sortable>(
  records: readonly Entity[],
  { type, reverse }: SortOrder,
  textsOf: TextsOf<Entity>,
): Indexed<Entity>[] {
  const byTexts = sortedLists.get(records) ?? new WeakMap();
  const orders: Orders<Entity> = byTexts.get(textsOf) ?? new Map();
  sortedLists.set(records, byTexts.set(textsOf, orders));

  const key = `${type} ${reverse}`;
  let list = orders.get(key);
  if (!list) {
    const indexed = orders.values().next().value ?? records.map((record) => index(record, textsOf));
    list = indexed.toSorted(type === "name" ? byName : newestFirst);
    orders.set(key, reverse ? list.reverse() : list);
  }
  return list;
}

function index<Entity>(record: Entity, textsOf: TextsOf<Entity>): Indexed<Entity> {
  const texts = textsOf(record);
  return { record, name: String(texts.find(Boolean) ?? ""), text: searchedText(texts) };
}

const byLocalId = ({ record: a }: Indexed<Sortable>, { record: b }: Indexed<Sortable>) =>
  collator.compare(String(a.local_id), String(b.local_id));

const byName = (a: Indexed<Sortable>, b: Indexed<Sortable>) =>
  collator.compare(a.name, b.name) || byLocalId(a, b);

const timeOf = ({ record }: Indexed<Sortable>) => record.local_updated_at?.getTime() ?? 0;

const newestFirst = (a: Indexed<Sortable>, b: Indexed<Sortable>) => timeOf(b) - timeOf(a) || byLocalId(b, a);
