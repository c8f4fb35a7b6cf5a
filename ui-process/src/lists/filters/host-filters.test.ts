/*
 * Checks which hosts and groups a filter leaves and in what order. Each case states only its
 * change from the default filter, and both tests use the same groups: three nested in one another
 * and a fourth beside them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { getDefaultHostFilter, type HostFilters } from "./filters.ts";
import { getFilteredGroups, getFilteredHosts } from "./host-filters.ts";

const europe = new Group({ local_id: 1, label: "Europe", ssh_config: { port: 2222 } });
const paris = new Group({ local_id: 2, label: "Paris", parent_group: europe });
const cellar = new Group({ local_id: 3, label: "Paris cellar", parent_group: paris });
const groups = [cellar, paris, europe, new Group({ local_id: 4, label: "Paris, Texas" })];

/**
 * The ids run from 9 to 12 in this order. Two hosts share a date, so that the id must break the
 * tie, and the third has neither label nor date.
 */
const hosts = [
  { label: "web 10", group: cellar, tags: ["live", "web"], local_updated_at: new Date(3) },
  { label: "Web 9", group: europe, tags: ["web"], local_updated_at: new Date(1) },
  { address: "db.example", ssh_config: { port: 2222, identity: { username: "kim" } } },
  { label: "mail", address: "10.0.0.7", telnet_config: {}, local_updated_at: new Date(3) },
].map((fields, place) => new Host({ ...fields, local_id: place + 9 }));

const filtersOf = (change: Partial<HostFilters>) => ({ ...getDefaultHostFilter(), ...change });

test("hosts are searched, narrowed and sorted", () => {
  // Numbers in names count as numbers, so 9 comes before 10. On equal dates the higher id is
  // first: mail (12) before web 10 (9). Words may match in different texts, but `mail10` cannot
  // run across two. Group 2 finds web 10 through the cellar below it.
  const cases: [Partial<HostFilters>, string][] = [
    [{ search: "  " }, "db.example, mail, Web 9, web 10"],
    [{ sort: { type: "name", reverse: true } }, "web 10, Web 9, mail, db.example"],
    [{ sort: { type: "date", reverse: false } }, "mail, web 10, Web 9, db.example"],
    [{ sort: { type: "date", reverse: true } }, "db.example, Web 9, web 10, mail"],
    [{ search: "WEB" }, "Web 9, web 10"],
    [{ search: "telnet 10.0" }, "mail"],
    [{ search: "mail10" }, ""],
    [{ search: "kim" }, "db.example"],
    // A port that is only inherited finds nothing.
    [{ search: "2222" }, "db.example"],
    [{ tags: ["web", "live"] }, "web 10"],
    [{ groupId: 1 }, "Web 9, web 10"],
    [{ groupId: 2 }, "web 10"],
  ];
  for (const [change, expected] of cases) {
    const found = getFilteredHosts(hosts, filtersOf(change), groups);
    assert.equal(found.map(({ displayLabel }) => displayLabel).join(", "), expected, JSON.stringify(change));
  }
});

test("a level shows its own groups, and deeper ones to a search", () => {
  // Tags do not narrow groups, and a search within a group leaves out that group itself, so
  // searching in Paris finds only its cellar.
  const cases: [Partial<HostFilters>, string[]][] = [
    [{ tags: ["web"] }, ["Europe", "Paris, Texas"]],
    [{ groupId: 1 }, ["Paris"]],
    [{ groupId: 1, search: "paris" }, ["Paris", "Paris cellar"]],
    [{ groupId: 2, search: "paris" }, ["Paris cellar"]],
    [{ search: "2222" }, ["Europe"]],
  ];
  for (const [change, expected] of cases) {
    const labels = getFilteredGroups(groups, filtersOf(change)).map(({ label }) => label);
    assert.deepEqual(labels, expected, JSON.stringify(change));
  }
});
