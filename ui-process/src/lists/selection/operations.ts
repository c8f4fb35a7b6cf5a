/** Tells whether the entry at an index is selected. */
export type Predicate = (index: number) => boolean;

/** The indexes that an operation acts on. Its maker stores 1 for each; a composition keeps its links there. */
export type Domain = Map<number, number>;

/** What an operation makes of an index's former value. A constant one doesn't need that value. */
interface Primitive {
  (previous: boolean): boolean;
  constant: boolean;
}

export const tt: Primitive = Object.assign(() => true, { constant: true });
export const ff: Primitive = Object.assign(() => false, { constant: true });
export const id: Primitive = Object.assign((previous: boolean) => previous, { constant: false });

/** Turns the selection before it into the selection after it. */
export interface Operation {
  (before: Predicate): Predicate;
  f: Primitive;
  domain: Domain;
}

export function makeDomain(indexes: Iterable<number> = []): Domain {
  const domain: Domain = new Map();
  for (const index of indexes) domain.set(index, 1);
  return domain;
}

export function makeOp(f: Primitive, domain: Domain = makeDomain()): Operation {
  const apply = (before: Predicate) => (index: number) =>
    domain.has(index) ? f(!f.constant && before(index)) : before(index);
  return Object.assign(apply, { f, domain });
}

/** The selection that lies under the history: what can no longer be undone. */
export function makeSelectionMapping(initial: Iterable<number> = []) {
  const members = new Set(initial);
  const has: Predicate = (index) => members.has(index);
  const set = (index: number, isSelected: boolean) => {
    if (isSelected) members.add(index);
    else members.delete(index);
  };
  const bake = (operation: Operation) => {
    const after = operation(has);
    for (const index of operation.domain.keys()) set(index, after(index));
  };
  return Object.assign(has, { set, bake, selected: () => members.values() });
}

/**
 * A stack of operations. For each of its indexes an operation knows how far down the next one with that index
 * lies, so a question about one index visits only the operations that concern it.
 */
export function makeOpComposition() {
  const stack: Operation[] = [];
  /** For each index, the generation of the newest operation that holds it. */
  const domain: Domain = new Map();
  // Counts pushes, unlike a place in the stack, which changes when the oldest operation goes.
  let generation = 0;

  const newestPlace = (index: number): number => {
    const pushedAt = domain.get(index);
    return pushedAt === undefined ? -1 : stack.length - 1 - (generation - pushedAt);
  };

  const valueAt = (place: number, index: number, base: Predicate): boolean => {
    const operation = stack[place];
    if (!operation) return base(index);
    const { f } = operation;
    return f(!f.constant && valueAt(place - operation.domain.get(index)!, index, base));
  };

  const compose =
    (base: Predicate): Predicate =>
    (index) =>
      valueAt(newestPlace(index), index, base);

  return Object.assign(compose, {
    domain,
    size: () => stack.length,
    top: () => stack.at(-1),
    top2: () => stack.at(-2),

    push(operation: Operation): void {
      stack.push(operation);
      generation++;
      for (const index of operation.domain.keys()) {
        const pushedAt = domain.get(index);
        operation.domain.set(index, pushedAt === undefined ? stack.length : generation - pushedAt);
        domain.set(index, generation);
      }
    },

    pop(): Operation {
      const size = stack.length;
      const operation = stack.pop()!;
      generation--;
      for (const [index, distance] of operation.domain) {
        if (distance >= size) domain.delete(index);
        else domain.set(index, domain.get(index)! - distance);
      }
      return operation;
    },

    shift(): Operation {
      for (const index of stack[0]!.domain.keys()) if (newestPlace(index) === 0) domain.delete(index);
      return stack.shift()!;
    },

    removeIndex(index: number): void {
      for (let place = newestPlace(index); place >= 0; ) {
        const links = stack[place]!.domain;
        place -= links.get(index)!;
        links.delete(index);
      }
      domain.delete(index);
    },
  });
}
