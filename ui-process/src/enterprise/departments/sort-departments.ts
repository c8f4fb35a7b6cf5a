import type { EnterpriseDepartment } from "#shared/cloud/enterprise.ts";

/** A name matches if at most half of the query's letters must change to find it there. */
const MATCH_LIMIT = 0.5;

const byName = (one: EnterpriseDepartment, other: EnterpriseDepartment) => one.name.localeCompare(other.name);

/** The share of the query's letters that must change for the text to contain it. */
function distanceWithin(text: string, query: string): number {
  // For each beginning of the query, the fewest changes that make it a part of the text that ends at this letter.
  let changes = Array.from({ length: query.length + 1 }, (_, length) => length);
  let fewest = query.length;
  for (const letter of text) {
    const before = changes;
    changes = [0];
    for (let length = 1; length <= query.length; length++) {
      const replaced = before[length - 1]! + Number(letter !== query[length - 1]);
      changes.push(Math.min(replaced, before[length]! + 1, changes[length - 1]! + 1));
    }
    fewest = Math.min(fewest, changes.at(-1)!);
  }
  return fewest / query.length;
}

/** The best matches first, then the rest by name. */
function sortDepartmentsByRelevance(
  departments: readonly EnterpriseDepartment[],
  query: string,
): EnterpriseDepartment[] {
  const scores = new Map<EnterpriseDepartment, number>();
  for (const department of departments) {
    const { name } = department;
    const distance = distanceWithin(name.toLowerCase(), query.toLowerCase());
    // The more words a name has, the less one of them says of it.
    const weight = 1 / Math.sqrt(name.trim().split(/ +/).length);
    if (distance <= MATCH_LIMIT) scores.set(department, Math.max(distance, Number.EPSILON) ** weight);
  }
  const scoreOf = (department: EnterpriseDepartment) => scores.get(department) ?? 1;
  return departments.toSorted((one, other) => scoreOf(one) - scoreOf(other) || byName(one, other));
}

/** A department of the user's city comes before any other, however well that one's name matches. */
export function sortDepartments({
  departments,
  enteredDepartmentName,
  enteredDepartmentCity,
}: {
  departments: readonly EnterpriseDepartment[];
  enteredDepartmentName: string;
  enteredDepartmentCity: string;
}): EnterpriseDepartment[] {
  const { here = [], elsewhere = [] } = Object.groupBy(departments, ({ location }) =>
    location.city === enteredDepartmentCity ? "here" : "elsewhere",
  );
  return [here, elsewhere].flatMap((part) => sortDepartmentsByRelevance(part, enteredDepartmentName));
}
