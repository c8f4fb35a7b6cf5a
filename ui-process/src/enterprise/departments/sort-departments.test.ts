/*
 * Checks the ranking of departments through a table of cases, each with a given order and the
 * expected one. Every case becomes its own test, named after its key. The short texts are expanded
 * into departments, sorted, and turned back into texts for the comparison.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { EMPTY_LOCATION } from "#shared/state/enterprise-plan.ts";
import { sortDepartments } from "./sort-departments.ts";

/** Each is "name@city"; the user is in Berlin and has entered "platform". */
const cases: Record<string, [given: string[], ranked: string[]]> = {
  "the user's city comes before a better match": [
    ["Platform@Hamburg", "Sales@Berlin"],
    ["Sales@Berlin", "Platform@Hamburg"],
  ],
  "a city in other letters is another city": [
    ["Sales@berlin", "Platform@Hamburg"],
    ["Platform@Hamburg", "Sales@berlin"],
  ],
  "better matches come first, wherever in the name they are": [
    ["Billing@Berlin", "Infrastructure and engineering platform@Berlin", "Platform@Berlin"],
    ["Platform@Berlin", "Infrastructure and engineering platform@Berlin", "Billing@Berlin"],
  ],
  "equal matches go by name": [
    ["Platform West@Berlin", "Platform East@Berlin"],
    ["Platform East@Berlin", "Platform West@Berlin"],
  ],
  "without a match, accented names stand beside plain ones": [
    ["Zinc@Bonn", "Études@Bonn", "Design@Bonn"],
    ["Design@Bonn", "Études@Bonn", "Zinc@Bonn"],
  ],
};

for (const [title, [given, ranked]] of Object.entries(cases)) {
  test(title, () => {
    // The index in the given list serves as the id, which is what later leads back to the text.
    const departments = given.map((text, id) => {
      const [name = "", city = ""] = text.split("@");
      return {
        id,
        name,
        owner: "",
        owner_name: "",
        filled_slots_count: 1,
        location: { ...EMPTY_LOCATION, city },
      };
    });
    const sorted = sortDepartments({
      departments,
      enteredDepartmentName: "platform",
      enteredDepartmentCity: "Berlin",
    });
    // For the first case the sorted ids are 1 and 0, which read back as "Sales@Berlin" and
    // "Platform@Hamburg". A department lost or doubled by the sorting would fail here too, since
    // the whole lists are compared.
    assert.deepEqual(
      sorted.map(({ id }) => given[id]),
      ranked,
    );
  });
}
