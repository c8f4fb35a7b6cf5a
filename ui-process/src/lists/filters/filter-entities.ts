import type { Filters, SortOrder } from "./filters.ts";

interface Sortable {
  /** A text for entries that are no stored records. */
  readonly local_id: number | string | null;
  readonly local_updated_at?: Date | null;
}

/** What a search looks at. The first text that is not empty is the name by which the record is sorted. */
export type TextsOf<Entity> = (record: Entity) => Iterable<Text>;
type Text = string | number | null | undefined;

interface Indexed<Entity> {
  record: Entity;
  name: string;
  /** All its texts in lower case, a line for each; set by the first search. */
  text?: string;
}

/** One way to sort one kind of record. Sorting is the slow part, and is repeated only for what has changed. */
interface Order<Entity> {
  /** By the list that was sorted. */
  lists: WeakMap<object, Indexed<Entity>[]>;
  /** Weak, so that it does not keep the records of a user who has logged out. */
  latest?: WeakRef<Indexed<Entity>[]>;
}

/** Beyond this many new records, sorting all is quicker than inserting each. */
const MOST_INSERTIONS = 100;

const collator = new Intl.Collator(undefined, { numeric: true });

const ordersByTexts = new WeakMap<object, Map<string, unknown>>();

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
  for (const entry of sorted(records, sort, textsOf)) {
    if (words.length > 0) entry.text ??= searchedText(textsOf(entry.record));
    if (words.every((word) => entry.text!.includes(word))) found.push(entry.record);
  }
  return found;
}

/** Whether a search would find something with these texts. */
export function filterBySearch(search: string, ...texts: Text[]): boolean {
  const text = searchedText(texts);
  return wordsOf(search).every((word) => text.includes(word));
}

const wordsOf = (search: string) => search.toLowerCase().split(/\s+/).filter(Boolean);
const searchedText = (texts: Iterable<Text>) => [...texts].join("\n").toLowerCase();

function sorted<Entity extends Sortable>(
  records: readonly Entity[],
  { type, reverse }: SortOrder,
  textsOf: TextsOf<Entity>,
): Indexed<Entity>[] {
  const orders = (ordersByTexts.get(textsOf) ?? new Map()) as Map<string, Order<Entity>>;
  ordersByTexts.set(textsOf, orders);
  const key = `${type} ${reverse}`;
  const order: Order<Entity> = orders.get(key) ?? { lists: new WeakMap() };
  orders.set(key, order);

  let list = order.lists.get(records);
  if (!list) {
    const compare = type === "name" ? byName : newestFirst;
    list = sortLike(
      order.latest?.deref() ?? [],
      records,
      textsOf,
      reverse ? (a, b) => compare(b, a) : compare,
    );
    order.lists.set(records, list);
    order.latest = new WeakRef(list);
  }
  return list;
}

/** Records that the former list holds too keep their order, so that only the new and changed ones are compared. */
function sortLike<Entity>(
  former: readonly Indexed<Entity>[],
  records: readonly Entity[],
  textsOf: TextsOf<Entity>,
  compare: (a: Indexed<Entity>, b: Indexed<Entity>) => number,
): Indexed<Entity>[] {
  const unplaced = new Set(records);
  const list = former.filter(({ record }) => unplaced.delete(record));
  const added = Array.from(
    unplaced,
    (record): Indexed<Entity> => ({ record, name: nameOf(record, textsOf) }),
  );
  if (added.length > MOST_INSERTIONS) return list.concat(added).sort(compare);

  for (const entry of added) {
    let [low, high] = [0, list.length];
    while (low < high) {
      const middle = (low + high) >>> 1;
      if (compare(list[middle]!, entry) <= 0) low = middle + 1;
      else high = middle;
    }
    list.splice(low, 0, entry);
  }
  return list;
}

function nameOf<Entity>(record: Entity, textsOf: TextsOf<Entity>): string {
  for (const text of textsOf(record)) if (text) return String(text);
  return "";
}

const byLocalId = ({ record: a }: Indexed<Sortable>, { record: b }: Indexed<Sortable>) =>
  collator.compare(String(a.local_id), String(b.local_id));

const byName = (a: Indexed<Sortable>, b: Indexed<Sortable>) =>
  collator.compare(a.name, b.name) || byLocalId(a, b);

const timeOf = ({ record }: Indexed<Sortable>) => record.local_updated_at?.getTime() ?? 0;

const newestFirst = (a: Indexed<Sortable>, b: Indexed<Sortable>) => timeOf(b) - timeOf(a) || byLocalId(b, a);
