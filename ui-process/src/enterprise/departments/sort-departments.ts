import Fuse from "fuse.js";
import type { EnterpriseDepartment } from "#shared/cloud/enterprise.ts";

const byName = (one: EnterpriseDepartment, other: EnterpriseDepartment) => one.name.localeCompare(other.name);

/** The best matches first, then the rest by name. */
export function sortDepartmentsByRelevance(
  departments: readonly EnterpriseDepartment[],
  query: string,
): EnterpriseDepartment[] {
  const matches = new Fuse(departments, {
    keys: ["name"],
    includeScore: true,
    ignoreLocation: true,
    threshold: 0.5,
  })
    .search(query)
    .sort((one, other) => (one.score ?? 0) - (other.score ?? 0) || byName(one.item, other.item))
    .map(({ item }) => item);
  return [...matches, ...departments.filter((department) => !matches.includes(department)).sort(byName)];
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
