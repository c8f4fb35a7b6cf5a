interface Nested<Group> {
  readonly local_id?: number | null;
  readonly parent_group?: Group | null;
}

/**
 * The group and those above it, nearest first. Two devices can nest two groups into each other, so the walk
 * ends before a group that it has already passed.
 */
export function groupChain<Group extends Nested<Group>>(group: Group | null | undefined): Group[] {
  const chain: Group[] = [];
  for (let next = group; next && !hasPassed(chain, next); next = next.parent_group) chain.push(next);
  return chain;
}

/** Compares by id, since each record has its own copy of its parent groups; a group without an id by reference. */
function hasPassed<Group extends Nested<Group>>(chain: readonly Group[], group: Group): boolean {
  const id = group.local_id ?? undefined;
  for (let index = 0; index < chain.length; index++) {
    const passed = chain[index]!;
    if (passed === group || (id !== undefined && passed.local_id === id)) return true;
  }
  return false;
}
