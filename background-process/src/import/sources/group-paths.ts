import type { RawGroup, RawLevel } from "#shared/import/raw-entities.ts";

/** Finds the group that a path of folder names leads to, and makes what is missing. An empty path leads to the top. */
export function groupFinder(top: RawLevel): (path: readonly string[]) => RawLevel {
  const byLabel = new Map<RawLevel, Map<string, RawGroup>>([[top, new Map()]]);
  const enter = (level: RawLevel, label: string): RawLevel => {
    const known = byLabel.get(level)!;
    if (!known.has(label)) {
      const group = { label, groups: [], hosts: [] };
      level.groups.push(group);
      known.set(label, group);
      byLabel.set(group, new Map());
    }
    return known.get(label)!;
  };
  return (path) =>
    path
      .map((name) => name.trim())
      .filter(Boolean)
      .reduce(enter, top);
}
